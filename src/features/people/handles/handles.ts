import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import { officialHandle } from "../contacts/official-account.ts";
import { autoHandle, handleForm, lookOf, plainHandle, plainStatus, validateHandle } from "./handle-rules.ts";

const mostPast = 12;

/** The names and status lines that people give themselves. */
export class Handles extends Family {
  /** Without the colon, as all handles. */
  myHandle: string | undefined;
  myStatus: string | undefined;
  /** Earlier ones, the newest first. */
  myStatusPast: string[] = [];
  readonly peerHandles = this.app.rows.peerHandles.all;
  /** Accounts by what their names look like: their own handles, and those that the user gave them. */
  readonly #byLook = this.untilLock(new Map<string, string[]>());

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.myHandle = await secureStore.handle.read();
    this.myStatus = await secureStore.myStatus.read();
    this.myStatusPast = (await secureStore.myStatusPast.read()).filter((line) => line.trim());
  }

  override storeOpened(): void {
    this.namesChanged();
  }

  override chatDeleted(): void {
    this.namesChanged();
  }

  /** The user has called somebody something else. */
  namesChanged(): void {
    this.#byLook.clear();
  }

  /** For somebody who hasn't chosen any. */
  autoHandle(): string {
    return autoHandle();
  }

  /** Returns the reason if the handle is refused. Contacts learn the new one with the next message. */
  async setHandle(text: string): Promise<string | undefined> {
    const refusal = validateHandle(text);
    if (refusal === undefined)
      await this.app.book.decided("handle", "", plainHandle(text), () => this.takeHandle(text));
    return refusal;
  }

  /**
   * Takes a handle that the user hasn't chosen here: it was made up, or comes from a backup or another device. Returns the reason if it is
   * refused.
   */
  async takeHandle(text: string): Promise<string | undefined> {
    const refusal = validateHandle(text);
    if (refusal) return refusal;
    const handle = plainHandle(text);
    await this.app.secureStore.handle.save(handle);
    this.myHandle = handle;
    this.namesChanged();
    this.app.changed();
    void this.app.backups.snapshot.maybeUploadProfileSnapshot();
    this.app.aside("seed_vault", this.app.recovery.comingBack.followHandle());
    return undefined;
  }

  /** Forgets a handle that belongs to an account of which this device is no part. */
  async forgetHandle(): Promise<void> {
    await this.app.secureStore.handle.remove();
    this.myHandle = undefined;
    this.namesChanged();
    this.app.changed();
  }

  async setMyStatus(text: string | undefined): Promise<void> {
    const status = plainStatus(text);
    if (status === this.myStatus) return;
    const { book, log, secureStore } = this.app;
    await book.decided("status", "", status ?? null, () => this.#keepStatus(status));
    if (status) {
      this.myStatusPast = [status, ...this.myStatusPast.filter((line) => line !== status)].slice(0, mostPast);
      await this.app.aside("status_past_unsaved", secureStore.myStatusPast.save(this.myStatusPast));
    }
    this.app.profile.profileChanged();
    void this.app.backups.snapshot.maybeUploadProfileSnapshot();
    log("profile", status ? "status_set" : "status_cleared", { len: status?.length ?? 0 });
  }

  /** From a backup, unless the user has decided since. */
  async restoreStatus(status: string): Promise<void> {
    if (this.myStatus || this.app.book.last("status", "")) return;
    await this.#keepStatus(plainStatus(status));
    this.app.profile.profileChanged();
  }

  /** Takes over what another device of the user has chosen, which also tells people. */
  followStatus(status: string | undefined): Promise<void> {
    return this.app.profile.follow(() => this.#keepStatus(status));
  }

  /**
   * What somebody calls themselves. Nobody can keep others from taking the same name, so whoever looks like the user, or like another
   * one in their chats and groups, is told apart by their account.
   */
  shown(account: string): string | undefined {
    const handle = this.peerHandles.get(account);
    return handle && `:${handle}${this.#hasNamesake(account, handle) ? ` (${account.slice(0, 6)})` : ""}`;
  }

  statusOf(account: string | undefined): string | undefined {
    return account === undefined ? undefined : this.app.rows.peerStatuses.get(account);
  }

  /** Each message tells its sender's handle. */
  learnHandle(peer: string, hint: string | undefined): void {
    const from = shortId(peer);
    const known = this.peerHandles.get(peer);
    const handle = plainHandle(hint ?? "");
    if (hint === undefined && !known) this.app.log("trust", "handle_hint_absent", { from });
    if (!handle || handle === known || this.app.contacts.isOfficial(peer)) return;
    if (!handleForm.test(handle)) this.app.log("trust", "handle_hint_bad", { from, len: handle.length });
    else if (isReservedName(handle)) this.app.log("security", "confusable_handle_refused", { from });
    else this.#keepHandle(peer, handle);
  }

  /** Somebody else tells a peer's handle. The peer's own word counts more. */
  hearHandle(peer: string, handle: string | undefined): void {
    if (!this.peerHandles.has(peer)) this.learnHandle(peer, handle);
  }

  /** Fixes the official account's handle, whatever its messages claim. */
  pinOfficialHandle(account: string): void {
    if (this.peerHandles.get(account) !== officialHandle) this.#keepHandle(account, officialHandle);
  }

  /** Learns a peer's status. A message without one leaves the known one as it is. */
  learnStatus(peer: string, hint: string | undefined): void {
    if (hint === undefined) return;
    if (!this.app.rows.peerStatuses.set(peer, plainStatus(hint))) return;
    this.app.log("profile", "peer_status", { from: shortId(peer) });
    this.app.changed();
  }

  #hasNamesake(account: string, handle: string): boolean {
    const { contacts, groups, relayAccountId: me } = this.app;
    if (this.#byLook.size === 0)
      for (const [other, name] of this.#names()) {
        const others = this.#byLook.get(lookOf(name));
        if (others) others.push(other);
        else this.#byLook.set(lookOf(name), [other]);
      }
    const alike = this.#byLook.get(lookOf(handle)) ?? [];
    return alike.some(
      (other) => other !== account && (other === me || contacts.hasContact(other) || groups.isFellow(other)),
    );
  }

  *#names(): Iterable<readonly [account: string, name: string]> {
    const { contacts, conversations, relayAccountId: me } = this.app;
    yield* this.peerHandles;
    if (me && this.myHandle) yield [me, this.myHandle];
    for (const { contact } of conversations.all)
      if (contact.accountId && contacts.renamedContacts.has(contact.id))
        yield [contact.accountId, contact.nickname];
  }

  async #keepStatus(status: string | undefined): Promise<void> {
    await this.app.secureStore.myStatus.save(status);
    this.myStatus = status;
    this.app.changed();
  }

  #keepHandle(peer: string, handle: string): void {
    this.app.rows.peerHandles.set(peer, handle);
    this.namesChanged();
    this.app.changed();
  }
}
