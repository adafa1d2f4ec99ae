import * as v from "valibot";
import { Family } from "#core/family.ts";
import { listOf, time } from "#features/messaging/kinds/wire-fields.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { shortId } from "#platform/log-text.ts";
import type { Fields } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { isMember } from "#records/group.ts";

/** What of a person is turned away, as bits. */
export const blockMessages = 1;
export const blockAudio = 2;
export const blockVideo = 4;
const everyPart = blockMessages | blockAudio | blockVideo;
/** Nothing of them is even read. In the book of decisions, it stands in place of the bits. */
export const blockedWholly = "all";

/** The bits of what is blocked, or all of it. */
const blockedParts = v.union([
  v.literal(blockedWholly),
  v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(everyPart)),
]);
type BlockedParts = v.InferOutput<typeof blockedParts>;

/** So many times in which one person's messages were blocked are remembered. */
const mostEarlier = 100;

/**
 * What of a person is blocked, and from when to when their messages were earlier. That is kept for good: the relay forgets what they wrote
 * then, but their program sends what never arrived again, however old it is.
 */
const blockWithTimes = v.object({
  parts: blockedParts,
  earlier: listOf(v.tuple([time, time, blockedParts]), mostEarlier),
});
export type Block = v.InferOutput<typeof blockWithTimes>;

/** Earlier versions have the parts alone, and null for somebody who isn't blocked any more. */
export const block = v.union([
  blockWithTimes,
  v.pipe(
    v.nullable(blockedParts),
    v.transform((parts): Block => ({ parts: parts ?? 0, earlier: [] })),
  ),
]);

/** Reads a block as it stands in the book, which may have it from an earlier version. */
export function readBlock(told: unknown): Block {
  return v.parse(block, told);
}

/** What another device has decided `at` a time. An earlier version tells no earlier times, so what is known of them here stays. */
export function withEarlier(told: unknown, at: number, last: unknown, since: number): Block {
  const { earlier, parts } = readBlock(told);
  return { parts, earlier: earlier.length > 0 ? earlier : timesUntil(at, readBlock(last), since) };
}

/** When their messages were blocked, once what held `since` then ends. */
function timesUntil(end: number, { earlier, parts }: Block, since: number): Block["earlier"] {
  if (since === 0 || since >= end || !includes(parts, blockMessages)) return earlier;
  const all: Block["earlier"] = [...earlier, [since, end, parts]];
  return all.slice(-mostEarlier);
}

/** Of two at once, the one that turns away more holds, and then the one that knows of more earlier times. */
export function weightOfBlock(told: unknown): number {
  const { earlier, parts } = readBlock(told);
  return (parts === blockedWholly ? everyPart + 1 : parts) * (mostEarlier + 1) + earlier.length;
}

/**
 * Who is blocked, wholly or in part; nobody is both. Whoever takes what somebody wrote says `at` what time that was: what they wrote while
 * they were blocked stays away for good.
 */
export class Blocks extends Family {
  blockedPeers = new Set<string>();
  blockFlags = new Map<string, number>();

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.blockedPeers = await secureStore.blocked.read();
    this.blockFlags = new Map([...(await secureStore.blockFlags.read())].filter(([, flags]) => flags));
  }

  isBlocked(accountId: string | undefined, at?: number): boolean {
    return accountId !== undefined && this.#blocks(accountId, blockedWholly, at);
  }

  flagsFor(accountId: string | undefined): number {
    return (accountId && this.blockFlags.get(accountId)) || 0;
  }

  blocksMessages(accountId: string, at?: number): boolean {
    return this.#blocks(accountId, blockMessages, at);
  }

  blocksAudio(accountId: string, at?: number): boolean {
    return this.#blocks(accountId, blockAudio, at);
  }

  blocksVideo(accountId: string, at?: number): boolean {
    return this.#blocks(accountId, blockVideo, at);
  }

  blocksEverything(accountId: string): boolean {
    return this.#blocks(accountId, everyPart);
  }

  /**
   * Blocks somebody wholly, or ends that: then what was blocked in part before stays so. Their Flashes go with a full block, since nobody
   * would hear any more that one was taken down.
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

  /** Blocks somebody whom the user reports. What is sent to the moderators, if anything, is up to `reports`. */
  async reportContact(accountId: string, reason: string): Promise<void> {
    this.app.log("trust", "reported", { acct: shortId(accountId), reason });
    await this.setBlocked(accountId, true);
  }

  async clearAllBlocks(accountId: string): Promise<void> {
    await this.#decide(accountId, 0);
  }

  /**
   * Takes over what another device of the user, or a backup, says of a block. What was written during it goes: it came before this device
   * knew. `at` is 0 where nobody knows when it began.
   */
  async follow(accountId: string, { earlier, parts }: Block, at = 0): Promise<void> {
    this.#put(accountId, parts);
    await this.#save();
    for (const time of earlier) await this.#dropWritten(accountId, ...time);
    if (at > 0 && includes(parts, blockMessages))
      this.app.aside("block_drop_fail", this.#dropSince(accountId, at, parts));
  }

  /** The next thing that this device hears may be that the user has let them in again, and what they wrote after that stays. */
  async #dropSince(accountId: string, at: number, parts: BlockedParts): Promise<void> {
    const { book, incoming, storeBoot } = this.app;
    await incoming.idle();
    await storeBoot.whileOpen(async () => {
      if (book.lastTime("block", accountId) === at)
        await this.#dropWritten(accountId, at, Number.MAX_SAFE_INTEGER, parts);
    });
  }

  async #dropWritten(accountId: string, from: number, to: number, parts: BlockedParts): Promise<void> {
    const { conversations, incoming, messageStore, relayAccountId = "" } = this.app;
    await incoming.afterEarlierOf([accountId], relayAccountId);
    const isTheirs = ({ contact, group }: Conversation) =>
      contact.accountId === accountId || (parts === blockedWholly && isMember(group, accountId));
    for (const chat of conversations.all.filter(isTheirs)) {
      const written = await messageStore.writtenBetween(chat.contact.id, accountId, from, to);
      if (written.length > 0) await conversations.deleteMessages(chat, written);
    }
  }

  /** Sets what of somebody is blocked: all, some parts or nothing. That counts at once, and is yet to be stored. */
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

  /**
   * What they have told meanwhile was turned away: that messages came, which come again, and what they have changed. And they weren't told
   * what the user has changed in groups, such as the timer.
   */
  #catchUp(accountId: string): void {
    const { groups, profile, redrive } = this.app;
    redrive.redriveAnew(accountId);
    this.app.aside("group_told_fail", groups.states.tellAgain(accountId));
    this.app.aside(
      "profile_req_fail",
      whenThereIsRoom(this.app, () => profile.ask([accountId])),
    );
  }

  async #decide(accountId: string, parts: BlockedParts): Promise<void> {
    const { book, connection } = this.app;
    const last = this.#inBook(accountId) ?? { parts: 0, earlier: [] };
    const earlier = timesUntil(connection.toldByRelay, last, book.lastTime("block", accountId));
    this.#put(accountId, parts);
    await book.decided("block", accountId, { parts, earlier }, () => this.#save());
  }

  #inBook(accountId: string): Block | undefined {
    const last = this.app.book.last("block", accountId);
    return last && readBlock(last.value);
  }

  #blocks(accountId: string, what: BlockedParts, at?: number): boolean {
    const now = this.blockedPeers.has(accountId) ? blockedWholly : this.flagsFor(accountId);
    if (includes(now, what)) return true;
    if (at === undefined) return false;
    const earlier = this.#inBook(accountId)?.earlier ?? [];
    return earlier.some(([from, to, parts]) => from <= at && at < to && includes(parts, what));
  }

  #changed(accountId: string, event: string, fields: Fields = {}): void {
    this.app.log("trust", event, { acct: shortId(accountId), ...fields });
    const chat = this.app.conversations.byAccount(accountId);
    if (chat && this.blocksMessages(accountId)) this.app.notices.clearMsgNotif(chat);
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

function includes(parts: BlockedParts, what: BlockedParts): boolean {
  return parts === blockedWholly || (what !== blockedWholly && (parts & what) === what);
}
