import { Family } from "#core/family.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { shortId } from "#platform/log-text.ts";
import type { Fields } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { isMember } from "#records/group.ts";

/** What of a person is turned away, as bits. */
export const blockMessages = 1;
export const blockAudio = 2;
export const blockVideo = 4;
export const everyPart = blockMessages | blockAudio | blockVideo;
/** Nothing of them is even read. In the book of decisions, it stands in place of the bits. */
export const blockedWholly = "all";

/** The bits of what is blocked, or all of it. */
type BlockedParts = number | typeof blockedWholly;

/** Who is blocked, wholly or in part; nobody is both. */
export class Blocks extends Family {
  blockedPeers = new Set<string>();
  blockFlags = new Map<string, number>();

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.blockedPeers = await secureStore.blocked.read();
    this.blockFlags = new Map([...(await secureStore.blockFlags.read())].filter(([, flags]) => flags));
  }

  isBlocked(accountId: string | undefined): boolean {
    return accountId !== undefined && this.blockedPeers.has(accountId);
  }

  flagsFor(accountId: string | undefined): number {
    return (accountId && this.blockFlags.get(accountId)) || 0;
  }

  blocksMessages(accountId: string): boolean {
    return this.#blocks(accountId, blockMessages);
  }

  blocksAudio(accountId: string): boolean {
    return this.#blocks(accountId, blockAudio);
  }

  blocksVideo(accountId: string): boolean {
    return this.#blocks(accountId, blockVideo);
  }

  blocksEverything(accountId: string): boolean {
    return this.#blocks(accountId, everyPart);
  }

  /**
   * What was blocked in part before stays so when a full block ends. Their Flashes go with it: nobody would hear any more that
   * one was taken down.
   */
  async setBlocked(accountId: string, on: boolean): Promise<void> {
    const before = this.flagsFor(accountId);
    await this.#decide(accountId, on ? blockedWholly : before);
  }

  /** When one thing is let through of somebody who is wholly blocked, the others stay blocked. */
  async setBlockFlag(accountId: string, bits: number, on: boolean): Promise<void> {
    const before = !on && this.isBlocked(accountId) ? everyPart : this.flagsFor(accountId);
    await this.#decide(accountId, on ? before | bits : before & ~bits);
  }

  /** For whom the user says that they misbehave. */
  async reportContact(accountId: string, reason: string): Promise<void> {
    this.app.log("trust", "reported", { acct: shortId(accountId), reason });
    await this.setBlocked(accountId, true);
  }

  async clearAllBlocks(accountId: string): Promise<void> {
    await this.#decide(accountId, 0);
  }

  /**
   * As another device of the user, or a backup, has it. What they have written since that was decided `at` goes: it came before this
   * device knew. 0 stands for nobody knows when.
   */
  async follow(accountId: string, parts: BlockedParts, at = 0): Promise<void> {
    this.#put(accountId, parts);
    await this.#save();
    if (at > 0 && this.blocksMessages(accountId)) await this.#dropWritten(accountId, at);
  }

  async #dropWritten(accountId: string, since: number): Promise<void> {
    const { conversations, incoming, messageStore, relayAccountId = "" } = this.app;
    await incoming.afterEarlierOf([accountId], relayAccountId);
    const isTheirs = ({ contact, group }: Conversation) =>
      contact.accountId === accountId || (this.isBlocked(accountId) && isMember(group, accountId));
    for (const chat of conversations.all.filter(isTheirs)) {
      const written = await messageStore.writtenSince(chat.contact.id, accountId, since);
      if (written.length > 0) await conversations.deleteMessages(chat, written);
    }
  }

  /** It counts at once. */
  #put(accountId: string, parts: BlockedParts): void {
    const wasWhole = this.isBlocked(accountId);
    if (parts === blockedWholly) {
      this.blockedPeers.add(accountId);
      this.blockFlags.delete(accountId);
      this.app.aside(
        "story_delete_fail",
        this.app.flashes.list.drop(({ author }) => author === accountId),
      );
    } else {
      this.blockedPeers.delete(accountId);
      if (parts) this.blockFlags.set(accountId, parts);
      else this.blockFlags.delete(accountId);
      if (wasWhole) this.#catchUp(accountId);
    }
    if (parts === blockedWholly) this.#changed(accountId, "blocked");
    else if (parts || !wasWhole) this.#changed(accountId, "block_flags", { f: parts });
    else this.#changed(accountId, "unblocked");
  }

  /** What they have told meanwhile was turned away: that messages came, which come again, and what they have changed. */
  #catchUp(accountId: string): void {
    const { profile, redrive } = this.app;
    redrive.redriveAnew(accountId);
    this.app.aside(
      "profile_req_fail",
      whenThereIsRoom(this.app, () => profile.ask([accountId])),
    );
  }

  async #decide(accountId: string, parts: BlockedParts): Promise<void> {
    this.#put(accountId, parts);
    await this.app.book.decided("block", accountId, parts || null, () => this.#save());
  }

  #blocks(accountId: string, bits: number): boolean {
    return this.isBlocked(accountId) || (this.flagsFor(accountId) & bits) === bits;
  }

  #changed(accountId: string, event: string, fields: Fields = {}): void {
    this.app.log("trust", event, { acct: shortId(accountId), ...fields });
    this.app.changed();
    this.app.presence.sharing.tellRelay();
    this.app.outbox.wake();
    this.app.media.downloads.drainHeldMedia();
    this.app.calls.vidovArs.remind();
    this.app.calls.engine.blocksChanged(accountId);
    this.app.calls.group.blocksChanged();
  }

  async #save(): Promise<void> {
    const { secureStore } = this.app;
    await Promise.all([
      secureStore.blocked.keep(this.blockedPeers),
      secureStore.blockFlags.keep(this.blockFlags),
    ]);
  }
}
