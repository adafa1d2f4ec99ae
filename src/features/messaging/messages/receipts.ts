import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import { randomBelow } from "#crypto/primitives/primitives.ts";
import { portions } from "#net/channel/relay-item.ts";
import type { Timer } from "#platform/clock.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { beginTime, comeFurther, type Json, type Message, type Progress } from "#records/message.ts";
import { mostReceipts, owedFor, owedReceipts } from "./owed-receipts.ts";

export type ReceiptKind = "delivered" | "read";

interface Told {
  readonly from: string;
  readonly at: number;
}

interface Again {
  /** Of what has come since then. */
  readonly since?: number;
  readonly mostPeers?: number;
  readonly only?: string;
}

/** Messages, however many members of a group tell of each. */
const mostEarlyReceipts = 300;
/** To how many peers receipts are sent once more after a start. */
const mostPeersAgain = 10;

/** Tells senders that their messages arrived and were read, and notes what peers tell. */
export class Receipts extends Family {
  /** What is still to be told, by peer. */
  #pending = new Map<string, Map<ReceiptKind, Set<string>>>();
  #timers = new Map<string, Timer>();
  /** What came for messages that aren't here yet, by the wire id and who sent it. */
  readonly #earlyReceipts = new RecentMap<Map<string, Progress>>(mostEarlyReceipts);
  #reemitted = false;

  /** The relay may have let this device in before the chats were there. */
  override storeOpened(): void {
    this.app.aside("receipts_fail", this.reemitReadReceipts());
  }

  override joined(): void {
    this.flushOverdue();
  }

  /** Tells what the relay hasn't taken so far. */
  flushOverdue(): void {
    for (const peer of [...this.#pending.keys()])
      if (!this.#timers.has(peer)) this.app.aside("receipts_fail", this.flushReceipts(peer));
  }

  /** "member" is for a message in a group, whose author needn't be a contact. */
  receiptOut(peer: string, wireId: string | undefined, exception?: "member"): void {
    if (wireId) this.receiptOutBatch(peer, [wireId], "delivered", exception);
  }

  receiptOutBatch(
    peer: string | undefined,
    wireIds: readonly string[],
    kind: ReceiptKind,
    exception?: "member",
  ): void {
    // Whoever asks to write learns nothing before the answer.
    if (!peer || wireIds.length === 0 || !this.app.gate.admits(peer, exception)) return;
    this.#note(peer, wireIds, kind);
    this.#flushSoon(peer, kind);
  }

  #note(peer: string, wireIds: readonly string[], kind: ReceiptKind): void {
    const kinds = this.#pending.get(peer) ?? new Map<ReceiptKind, Set<string>>();
    const ids = kinds.get(kind) ?? new Set();
    for (const id of wireIds) ids.add(id);
    this.#pending.set(peer, kinds.set(kind, ids));
  }

  #flushSoon(peer: string, kind: ReceiptKind): void {
    if (this.#timers.has(peer)) return;
    const timer = this.app.clock.after(receiptDelay(kind), () => {
      this.#timers.delete(peer);
      return this.flushReceipts(peer);
    });
    this.#timers.set(peer, timer);
  }

  async flushReceipts(peer: string): Promise<void> {
    const { controls, gate, relayChannel } = this.app;
    const kinds = this.#pending.get(peer);
    if (!kinds || !relayChannel?.joined) return;
    this.#pending.delete(peer);
    if (!gate.admits(peer, "member")) return;
    for (const [kind, ids] of kinds) this.tellOpenly(peer, ids, kind);
    for (const [kind, all] of kinds) {
      for (const ids of portions([...all], mostReceipts)) {
        const control = { op: "rcpt", kind, ids };
        const posted = await controls.sendControl(peer, control, { late: 0, exception: "member" });
        // The messages count as confirmed here, so nobody else would tell it again.
        if (!posted || (await posted.answer) === "later") this.#note(peer, ids, kind);
      }
    }
  }

  /** Peers without sealing keys hear it from the relay as well. */
  tellOpenly(peer: string, wireIds: Iterable<string>, kind: ReceiptKind): void {
    const { relayChannel, sealing } = this.app;
    if (!sealing.sealedPeer(peer)) for (const id of wireIds) relayChannel?.receipt(peer, id, kind);
  }

  /** Applies what a peer, or the relay in its name, tells of one message. */
  async handleReceipt({ id, kind, from }: Json): Promise<void> {
    const wireId = asText(id);
    const sender = asText(from);
    if (!wireId || !sender) return;
    this.app.log("msg", "receipt_in", { kind: asText(kind) });
    await this.handleReceipts(sender, [wireId], kind === "read" ? "read" : "delivered");
  }

  /** Applies what a peer tells of many messages at once. It counts from when the relay took it: this device may have been off. */
  async handleReceipts(
    from: string,
    wireIds: readonly string[],
    kind: ReceiptKind,
    relayAt?: number,
  ): Promise<void> {
    const { chatHistory, connection, conversations, log, messageStore, relayAccountId } = this.app;
    const at = connection.takenAt(relayAt);
    const chat = conversations.byAccount(from);
    if (chat) await chatHistory.loadWindow(chat);
    const told = new Set(wireIds);
    const unloaded = new Set(wireIds);
    for (const [conversation, message] of this.#ownMessages(told, from)) {
      const { wireId = "" } = message;
      unloaded.delete(wireId);
      if (from === relayAccountId || isInChat(conversation, from))
        this.#raise(conversation, message, kind, { from, at });
      else {
        told.delete(wireId);
        log("msg", "receipt_wrong_sender", {});
      }
    }
    for (const wireId of unloaded) this.#noteEarlyReceipt(wireId, kind, { from, at });
    // Messages that aren't loaded belong to a chat as well, and only its other side may tell of them.
    const teller = from === relayAccountId ? undefined : from;
    if (told.size === 0) return;
    await Promise.all([
      teller && this.app.groups.isFellow(teller) && messageStore.addDeliveredBy([...told], teller),
      messageStore.upgradeStatusByWire([...told], kind, at, teller),
    ]);
  }

  /** How far a message had come when its copy arrived here from another device of the user. */
  takeEarlyReceipt(peer: string, wireId = ""): Progress {
    const told = this.#earlyReceipts.get(wireId);
    const progress = told?.get(peer) ?? { status: "sent" };
    told?.delete(peer);
    if (told?.size === 0) this.#earlyReceipts.delete(wireId);
    return progress;
  }

  /** Tells once more what may have been lost with the last run. */
  async reemitReadReceipts(): Promise<void> {
    const { clock, conversations, gate, relayChannel } = this.app;
    if (this.#reemitted || !relayChannel?.joined || conversations.all.length === 0) return;
    this.#reemitted = true;
    const lately = { since: clock.now() - owedFor, mostPeers: mostPeersAgain };
    const recent = conversations.all.filter(({ sortTs = 0 }) => sortTs > lately.since);
    const isFriend = ({ contact: { accountId }, group }: Conversation) =>
      !group && accountId !== undefined && gate.admits(accountId);
    await this.#tellAgain(recent.filter(isFriend), lately);
    // Apart, since friends are owed something whenever they wrote lately, and a group has many who wrote.
    await this.#tellAgain(
      recent.filter(({ group, unread }) => group && unread > 0),
      lately,
    );
  }

  /**
   * Tells all receipts once more, however old, to somebody who has a new device, or one that was away or couldn't open what it was sent.
   */
  tellPeerAgain(peer: string): Promise<void> {
    return this.#tellAgain(
      this.app.conversations.all.filter((chat) => isInChat(chat, peer)),
      { only: peer },
    );
  }

  /** Tells everybody all receipts once more, when this device was away itself: they may have asked meanwhile. */
  tellAllAgain(): Promise<void> {
    return this.#tellAgain(this.app.conversations.all);
  }

  async #tellAgain(
    chats: readonly Conversation[],
    { mostPeers = Number.POSITIVE_INFINITY, only, since = 0 }: Again = {},
  ): Promise<void> {
    const { log } = this.app;
    const peers = new Set<string>();
    let skipped = 0;
    for (const chat of chats.filter(({ group }) => !group?.echo)) {
      if (peers.size >= mostPeers) {
        skipped++;
        continue;
      }
      for (const [peer, { delivered, read }] of await this.#owedIn(chat, since)) {
        if (!peer || delivered.length + read.length === 0 || peers.size >= mostPeers) continue;
        if (only !== undefined && peer !== only) continue;
        peers.add(peer);
        this.receiptOutBatch(peer, delivered, "delivered", chat.group && "member");
        this.receiptOutBatch(peer, read, "read");
        log("msg", "rcpt_reemit", { to: shortId(peer), read: read.length, dlv: delivered.length });
      }
    }
    if (peers.size > 0) log("msg", "rcpt_reemit_done", { peers: peers.size, skipped });
  }

  /** By who wrote there, the last one first. What was read in a group waits in the outbox, and goes another way. */
  async #owedIn({ contact, group, messages }: Conversation, since: number) {
    const { gate } = this.app;
    const latest = await this.#latest(contact.id, messages);
    if (!group) return [[contact.accountId, owedReceipts(latest, since)]] as const;
    const writers = new Set(latest.flatMap(({ senderId }) => senderId ?? []).reverse());
    return [...writers]
      .filter((writer) => gate.admits(writer, "member"))
      .map((writer) => {
        const theirs = latest.filter(({ senderId }) => senderId === writer);
        return [writer, { delivered: owedReceipts(theirs, since).delivered, read: [] }] as const;
      });
  }

  /** The latest messages of a chat. After a start, little more than the last one is loaded. */
  async #latest(chat: string, loaded: Message[]): Promise<Message[]> {
    const { messages } = await this.app.messageStore.loadWindow(chat, true);
    return messages.length > 0 ? messages : loaded;
  }

  /** Loaded ones with these wire ids. They are most likely in a chat with whoever tells of them, so those come first. */
  #ownMessages(wireIds: ReadonlySet<string>, from: string): Iterable<[Conversation, Message]> {
    const found = new Map<string, [Conversation, Message]>();
    const { all } = this.app.conversations;
    for (const conversation of [...all.filter((one) => isInChat(one, from)), ...all]) {
      if (found.size === wireIds.size) break;
      for (const message of conversation.messages) {
        const { mine, wireId } = message;
        if (mine && wireId && wireIds.has(wireId) && !found.has(wireId))
          found.set(wireId, [conversation, message]);
      }
    }
    return found.values();
  }

  #raise(conversation: Conversation, message: Message, status: ReceiptKind, { from, at }: Told): void {
    const { deliveredBy } = message;
    const isNews =
      conversation.group !== undefined && from !== this.app.relayAccountId && !deliveredBy.has(from);
    if (isNews) deliveredBy.add(from);
    const rises = comeFurther(message, status, at);
    if (rises) beginTime(message, at);
    if (isNews || rises) this.app.changed(message);
  }

  #noteEarlyReceipt(wireId: string, status: ReceiptKind, { from, at }: Told): void {
    const told = this.#earlyReceipts.get(wireId) ?? new Map<string, Progress>();
    const progress: Progress = told.get(from) ?? { status: "sent" };
    comeFurther(progress, status, at);
    this.#earlyReceipts.set(wireId, told.set(from, progress));
  }
}

/** How long a receipt waits. That differs each time, so that the relay can't tell which message is answered. */
export function receiptDelay(kind: ReceiptKind): number {
  return kind === "read" ? 500 + randomBelow(2500) : 1500 + randomBelow(5000);
}

function isInChat({ contact, group }: Conversation, account: string): boolean {
  return group ? group.members.includes(account) : contact.accountId === account;
}
