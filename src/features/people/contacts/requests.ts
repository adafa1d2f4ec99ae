import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";

/** Strangers who wrote, or put the user into a group, and haven't been answered yet. Until then they learn nothing of the user. */
export class Requests extends Family {
  requestIds = new Set<string>();

  override async load(): Promise<void> {
    this.requestIds = await this.app.secureStore.requests.read();
  }

  /** Drops a request with its chat, or whoever is added later would still have to ask. */
  override async chatDeleted({ contact: { accountId } }: Conversation): Promise<void> {
    if (accountId) await this.#forget(accountId);
  }

  override async metAgain(from: string): Promise<void> {
    await this.#forget(from);
  }

  /** The user hasn't let anybody into this chat yet. In the list only requests are shown as such, and no groups. */
  waits({ contact: { accountId }, group }: Conversation): boolean {
    return group ? !this.app.groups.isWelcome(group) : this.isRequest(accountId);
  }

  isRequest(accountId: string | undefined): boolean {
    return accountId !== undefined && this.requestIds.has(accountId);
  }

  /** Marks a stranger's new chat as a request. Done once that is on the disk. */
  async quarantine(accountId: string): Promise<void> {
    this.requestIds.add(accountId);
    await this.app.secureStore.requests.save(this.requestIds);
    this.app.log("trust", "request_quarantined", { from: shortId(accountId) });
  }

  /** Called before the user says or does something there. */
  acceptRequest(conversation: Conversation): void {
    const { contact, group } = conversation;
    const { accountId } = contact;
    if (group) this.app.groups.welcome.admit(group.id);
    if (!accountId || !this.letIn(conversation, { byUser: true })) return;
    this.app.profile.maybeSendAvatar(accountId);
    this.app.aside("device_list_fail", this.app.devices.broadcastDeviceList({ toPeer: accountId }));
    void this.app.book.decided("answered", accountId, true);
  }

  /**
   * Lets somebody write to the user. Their request counts as answered here, and they hear nothing of it unless it is `byUser`. Gives
   * whether they had to ask until now.
   */
  letIn(conversation: Conversation, { byUser = false } = {}): boolean {
    const { accountId } = conversation.contact;
    if (!accountId || !this.requestIds.delete(accountId)) return false;
    this.app.aside("requests_unsaved", this.#save());
    this.app.chatSettings.maybeUnarchive(accountId);
    this.app.log("trust", "request_accepted", { from: shortId(accountId) });
    this.app.outbox.wake();
    this.app.aside("group_welcome_fail", this.app.groups.welcome.lookBack());
    this.app.media.downloads.drainHeldMedia();
    this.app.avatars.peers.catchUp(accountId);
    this.app.faces.cards.catchUp(accountId);
    this.app.calls.vidovArs.remind();
    this.app.protection.inheritProtectDefault(conversation, { isTold: !byUser });
    this.app.changed();
    return true;
  }

  /** Takes the official account out of the requests: it never needs to be accepted. */
  async release(accountId: string): Promise<void> {
    if (await this.#forget(accountId)) this.app.log("lifecycle", "official_unrequested");
  }

  /** Blocks the sender, and keeps the chat. */
  async blockRequest({ contact: { accountId } }: Conversation): Promise<void> {
    if (!accountId) return;
    // In this order, or they would count as accepted in between.
    if (!this.app.blocks.isBlocked(accountId)) await this.app.blocks.setBlocked(accountId, true);
    // Whoever is unblocked later, on whatever device, needn't ask again.
    await this.app.book.decided("answered", accountId, true, () => this.#forget(accountId));
    this.app.log("trust", "request_blocked", { from: shortId(accountId) });
    this.app.changed();
  }

  async deleteRequest(conversation: Conversation): Promise<void> {
    const { accountId } = conversation.contact;
    if (accountId) this.app.log("trust", "request_deleted", { from: shortId(accountId) });
    await this.app.conversations.deleteConversation(conversation);
  }

  async #forget(accountId: string): Promise<boolean> {
    const known = this.requestIds.delete(accountId);
    if (known) await this.#save();
    return known;
  }

  #save(): Promise<void> {
    return this.app.secureStore.requests.keep(this.requestIds);
  }
}
