import { Family } from "#core/family.ts";
import type { Attendant } from "#features/safety/send-check.ts";
import type { SharedItem } from "#records/cards/shared-item.ts";
import type { Conversation } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import { Place } from "#ui/over/place.ts";
import { plan } from "./batch-plans.ts";
import { ShareInDelivery } from "./delivery.ts";
import { takeHanded } from "./take.ts";

export interface ShareInOutcome {
  /** How many items have left, and how many couldn't. One that goes to several chats counts once for each. */
  readonly sent: number;
  readonly failed: number;
  /** Explains the first failure. */
  readonly note: string | undefined;
}

/** Says when the waiting items may be offered to the user, and sends them to the chats that they pick. */
export class ShareIn extends Family {
  #queue: readonly SharedItem[] = [];
  /** The ids of those that aren't offered for now: the user has closed their sheet, or they couldn't be sent. */
  readonly #closed = new Set<string>();
  #sending = false;

  override load(): void {
    const { handedFiles } = this.app.program.platform;
    this.app.aside(
      "share_in_handed_fail",
      handedFiles.follow(() => void this.#takeHanded()),
    );
  }

  override storeOpened(): void {
    this.pollShareIn();
  }

  /** The lock closes the sheet, which isn't the user's answer. */
  override storeClosed(): void {
    this.offerAgain();
  }

  get pendingShares(): readonly SharedItem[] {
    return this.#queue;
  }

  /** What is sent next. What was set aside doesn't go along: it may have been meant for somebody else. */
  get offered(): readonly SharedItem[] {
    return this.#queue.filter(({ id }) => !this.#closed.has(id));
  }

  /** What other programs have handed over stays when its sheet is closed. Whatever the user has dropped or pasted they still have. */
  get staysWhenClosed(): boolean {
    return this.offered.some(({ dropped }) => !dropped);
  }

  get shareInReady(): boolean {
    return this.#queue.length > 0 && this.shareInBlockedBy === undefined;
  }

  /** Why the queued items can't be offered now. */
  get shareInBlockedBy(): string | undefined {
    const { appLock, connection, onboarding, program, storeBoot } = this.app;
    if (this.#queue.length === 0) return undefined;
    if (this.offered.length === 0) return "closed";
    if (!storeBoot.dataReady) return "loading";
    if (!onboarding.onboarded) return "not_signed_in";
    if (!onboarding.tourSeen) return "tour";
    if (connection.upgradeRequired || program.updates.isDue) return "upgrade_required";
    if (program.accountSlots.showChooser) return "account_chooser";
    if (appLock.appLockEnabled && appLock.locked) return "app_locked";
    if (!storeBoot.isOpen || !storeBoot.storeSettled) return "loading";
    return this.#sending ? "sending" : undefined;
  }

  /** Takes what other programs have handed over. Behind the lock it stays where it is. */
  async #takeHanded(): Promise<void> {
    const { ended, rows, start, storeBoot } = this.app;
    await this.app.until(() => ended.aborted || (storeBoot.isOpen && rows.isOpen && !start.isClosed));
    const here = new Place(this.app);
    if (!ended.aborted) await attempt(here, () => takeHanded(here));
  }

  pollShareIn(): void {
    const before = this.#queue;
    const pending = this.app.sharing.waiting.pending();
    if (pending.length === before.length && pending.every(({ id }, at) => id === before[at]?.id)) return;
    this.#queue = pending;
    this.app.log("share_in", "pending", { n: pending.length });
    this.app.changed();
  }

  /** The user has closed the sheet. The lock closes it too, which isn't their answer. */
  async closeShareIn(): Promise<void> {
    if (!this.app.storeBoot.isOpen) return;
    if (this.staysWhenClosed) this.setAside(this.offered);
    else await this.discardShareIn(this.offered);
  }

  /** Puts shared items aside. They are offered again once the window has been away. */
  setAside(items: readonly SharedItem[]): void {
    const left = this.offered.filter((item) => items.includes(item));
    if (left.length === 0 || !this.app.storeBoot.isOpen) return;
    for (const { id } of left) this.#closed.add(id);
    this.app.log("share_in", "closed", { n: left.length });
  }

  offerAgain(): void {
    if (this.#closed.size === 0) return;
    this.#closed.clear();
    this.app.changed();
  }

  /** Throws away the items about which the user was asked. More may have come since, and stay. */
  async discardShareIn(items: readonly SharedItem[]): Promise<void> {
    await this.#remove(items.map(({ id }) => id));
    this.app.log("share_in", "discarded", { n: items.length });
  }

  /** An item goes when it has reached one chat, or can never be sent. Any other is set aside for another try. */
  async sendShareInTo(
    targets: readonly Conversation[],
    { onNudge }: Attendant = {},
  ): Promise<ShareInOutcome> {
    const items = this.offered;
    if (items.length === 0 || targets.length === 0 || this.#sending)
      return { sent: 0, failed: 0, note: undefined };
    // On a full disk they are offered again, and the rest goes all the same.
    const remove = (ids: readonly string[]) => this.app.aside("share_in_fail", this.#remove(ids));
    const delivery = new ShareInDelivery(this.app, targets, onNudge, remove);
    this.#sending = true;
    try {
      for (const batch of plan(items)) await delivery.send(batch);
      this.setAside(items);
    } finally {
      this.#sending = false;
      this.app.changed();
    }
    const { failed, note, sent } = delivery;
    this.app.log("share_in", "sent", { n: sent, failed, targets: targets.length });
    return { sent, failed, note };
  }

  async #remove(ids: readonly string[]): Promise<void> {
    const removed = this.app.sharing.waiting.remove(ids);
    this.pollShareIn();
    await removed;
  }
}
