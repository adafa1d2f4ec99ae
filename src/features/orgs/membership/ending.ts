import { day, hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import { isMember } from "#records/group.ts";
import { shownName } from "#records/shown-name.ts";
import { signedOut } from "#storage/account-slots.ts";
import { type LastIn, lastInWithOthers, leaseEnd } from "./lease.ts";
import { leaveBody } from "./requests.ts";

/** A start, or a computer that wakes up, gets so long to find its network. */
const grace = 20_000;
/** Whoever can't ask the organisation for longer is told what comes of it. */
const briefly = day / 2;
/** After its lease, a device gets so long to find its relay, and then once more for an answer of the organisation's. */
const patience = hour / 2;
/** The lease is looked at each hour. After a longer pause the computer has slept, and has to find its network anew. */
const longestPause = 2 * hour;
/** Whoever was removed is to read on for an hour at most. */
const longestBackup = hour / 4;
/** How long groups may take to hear that the account leaves them. */
const longestFarewell = minute;

/** How a work account ends: its organisation removes it, or this device was out of touch for longer than the rules allow. */
export class OrgEnding extends Family {
  #ending = false;
  /** The organisation gave no answer when it was last asked. */
  #isSilent = false;
  /** The organisation has answered that this device's date is wrong, so nobody can tell for how long it was out of touch. */
  #dateIsOff = false;
  /** When the lease was found to be over, and when the device had its relay again after that, until the organisation answers. */
  #overSince = Number.NEGATIVE_INFINITY;
  #backSince: number | undefined;
  /** None of the others is open beside this account, so it doesn't change. */
  #others: LastIn = { at: 0, lead: 0 };

  override async load(): Promise<void> {
    this.app.clock.every(hour, () => this.#askSoon());
    if (this.app.orgs.membership) this.#others = await lastInWithOthers(this.app);
  }

  /** Asks the organisation after a start, and after each lock, behind which nobody could. */
  override storeOpened(): void {
    this.#askSoon();
  }

  override joined(): void {
    if (this.#isOver) this.#backSince ??= this.app.clock.steady();
  }

  #askSoon(): void {
    this.app.clock.after(grace, () => this.app.aside("org_lease_fail", this.#askHourly()));
  }

  /**
   * A window may stay connected for months, and whoever is removed is to read on for an hour at most. If the organisation can't be
   * asked, the lease is checked.
   */
  async #askHourly(): Promise<void> {
    const { clock, orgs } = this.app;
    // The connection that follows a start or a lock has asked just now. The clock may have been set back since.
    if (orgs.membership && Math.abs(clock.now() - orgs.membership.seen) >= hour / 2)
      await orgs.directory.refresh();
  }

  heard(): void {
    this.#isSilent = false;
    this.#dateIsOff = false;
    this.#overSince = Number.NEGATIVE_INFINITY;
    this.#backSince = undefined;
  }

  noteDate({ isOff }: { isOff: boolean }): void {
    this.#dateIsOff = isOff;
  }

  /**
   * Ends the account when its lease has run out. That of somebody who was removed runs on, or a device that stays offline
   * would keep their chats for ever. A device that has only heard of the membership can't ask the organisation, and judges none.
   * Gives whether it was ended.
   */
  async leaseCheck(): Promise<boolean> {
    const { appLock, clock, orgs, relayChannel, start } = this.app;
    const { membership } = orgs;
    // The lock may have kept this device from asking. Once it is open, it asks.
    if (appLock.locked) return false;
    this.#isSilent = true;
    this.app.changed();
    // A task that runs without a window does its work and nothing else.
    if (!membership || !start.bootstrapped || membership.seen <= 0 || this.#dateIsOff) return false;
    if (!this.#isOver) return false;
    // Even then, the device gets time to reach its organisation. Otherwise whoever comes back from a long holiday could lose all chats to a
    // network that is late, or to one answer that got lost.
    const now = clock.steady();
    if (now - (this.#backSince ?? this.#overSince) > longestPause) {
      this.#overSince = now;
      this.#backSince = undefined;
    }
    if (relayChannel?.joined) this.joined();
    if (now - (this.#backSince ?? this.#overSince) < patience) return false;
    return this.#end(membership.name, undefined, { why: "lease", days: membership.leaseDays });
  }

  get #leaseEnd(): number | undefined {
    const { membership } = this.app.orgs;
    return membership && leaseEnd(membership, this.#others);
  }

  get #isOver(): boolean {
    return this.app.clock.now() > (this.#leaseEnd ?? Number.POSITIVE_INFINITY);
  }

  /** When this account is wiped here, unless its organisation can be asked before. Nothing while that is only briefly out of reach. */
  get dueAt(): number | undefined {
    const { clock, orgs } = this.app;
    const { seen } = orgs.membership ?? { seen: 0 };
    const isDoubtful = this.#isSilent && !this.#dateIsOff && clock.now() - seen > briefly;
    return isDoubtful && seen > 0 && this.#mayWipe ? this.#leaseEnd : undefined;
  }

  /**
   * Whether this account may be wiped here. Work accounts are always made in slots of their own; the user's first one is never an
   * organisation's to wipe.
   */
  get #mayWipe(): boolean {
    const { slot } = this.app;
    return slot !== "" && slot !== signedOut;
  }

  /** The organisation has taken this account out. */
  async offboarded(): Promise<void> {
    const { log, orgs } = this.app;
    await this.#completeArchive();
    // A full disk keeps nobody in: the wipe is what makes room on it.
    await this.app.aside("org_unsaved", orgs.amend({ state: "offboarded" }));
    log("org", "org_offboarded");
    orgs.orgChanged();
    await this.selfDestruct();
  }

  /** Completes the archive with what was written since the last backup. After that, the account has no place for one any more. */
  async #completeArchive(): Promise<void> {
    const { backups, clock, orgs } = this.app;
    if (!orgs.archiveOn) return;
    const backUp = async () => {
      await backups.run.underWay;
      return backups.run.backupNow();
    };
    await this.app.aside("org_last_backup_fail", clock.within(longestBackup, backUp));
  }

  /** Leaves the organisation and wipes the account. Gives whether that was done; if not, the next refresh tries again. */
  async selfDestruct(): Promise<boolean> {
    const { orgs, relayAccount } = this.app;
    const { leave } = this;
    if (orgs.membership?.state !== "offboarded" || !leave) return false;
    const { org, ...signed } = leave;
    const body = { ...signed, ...(await relayAccount.deletionProofs()) };
    return this.#end(orgs.membership.name, { org, body }, { why: "offboarded" });
  }

  /** Says, signed, that this account leaves its organisation, also where this device has only heard of that. */
  get leave(): { org: string } | undefined {
    const { orgs, relayAccountId } = this.app;
    const { admission, membership, service } = orgs;
    const by = membership
      ? service.signerFor(membership.id)
      : admission && service.signerFor(admission.id, admission.pairs.mark);
    return by && relayAccountId ? { org: by.org, ...leaveBody(by, relayAccountId) } : undefined;
  }

  async #end(
    name: string,
    leave: { org: string; body: object } | undefined,
    reason: { why: string; days?: number },
  ): Promise<boolean> {
    if (this.#ending) return false;
    const { log } = this.app;
    if (!this.#mayWipe) {
      log("org", "self_destruct_refused", { why: "own_slot" });
      log("org", "org_self_destruct", { done: false, ...reason });
      return false;
    }
    this.#ending = true;
    try {
      if (leave) await this.app.aside("org_groups_fail", this.#leaveGroups());
      const done = !leave || (await this.#leave(leave.org, leave.body));
      // Written before the wipe, which ends this account and its log.
      log("org", "org_self_destruct", { done, ...reason });
      if (done) await this.#wipe(name, leave !== undefined);
      return done;
    } finally {
      this.#ending = false;
    }
  }

  /** Only this account can name an admin in its place. Otherwise nobody could add or remove anybody there for a month. */
  async #leaveGroups(): Promise<void> {
    const { clock, conversations, groups, outbox, relayAccountId } = this.app;
    const mine = conversations.all.filter(({ group }) => isMember(group, relayAccountId) && !group?.ended);
    for (const chat of mine) await groups.admin.groupLeave(chat);
    const allTold = () => mine.every(({ contact }) => outbox.waitingIn(contact.id, () => true).length === 0);
    await clock.within(longestFarewell, () => this.app.until(allTold));
  }

  /** Tells the relay, which deletes the account. It may have done so already. */
  async #leave(org: string, body: object): Promise<boolean> {
    const { log, relay, secureStore } = this.app;
    if (!(await secureStore.token.read())) return true;
    try {
      const status = await relay.orgLeave(org, body);
      if (status === 200 || status === 401) return true;
      log("org", "leave_refused", { st: status });
    } catch (error) {
      log("org", "leave_fail", { e: shortId(String(error)) });
    }
    return false;
  }

  async #wipe(name: string, wasRemoved: boolean): Promise<void> {
    const { accounts, log, program } = this.app;
    log("lifecycle", "org_account_ended", { everywhere: wasRemoved });
    await accounts.deleteIdentity();
    const { word } = program.platform.device;
    const why = wasRemoved
      ? "This work account was removed from {0}."
      : `This ${word} was out of touch with {0} for too long, so the work account was wiped.`;
    program.app.snacks.showVelmuraSnack([why, shownName(name)], { duration: 15_000 });
  }
}
