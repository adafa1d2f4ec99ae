import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { groupIdOf } from "#records/group.ts";
import { byUser, type Json, type Message } from "#records/message.ts";
import { type OutboxItem, wholeGroup } from "#records/outbox-item.ts";
import { NotSent } from "../not-sent.ts";
import { Listening } from "./listening.ts";
import { Missed } from "./missed.ts";
import { OutboxChanges } from "./outbox-changes.ts";
import { addresseeOf, joinRead, newItem, outboxKinds } from "./outbox-kinds.ts";
import { type LineOwner, OutboxLine } from "./outbox-line.ts";

/** Writes items to the history together with what they tell of, and fails when it can't. */
export type Keep = (items: readonly OutboxItem[]) => Promise<unknown>;

/**
 * The one queue of all that must arrive. An item is on the disk before it is sent, and stays there until the relay has
 * taken it or refused it for good.
 */
export class Outbox extends Family {
  readonly notSent = new NotSent(this.app);
  readonly missed = new Missed(this.app);
  readonly listening = new Listening(this.app);
  /** By chat and account. None while the history is closed. */
  #lines: Map<string, OutboxLine> | undefined;
  #changes = new OutboxChanges(this.app);
  /** The ids of items that their senders are still completing. */
  readonly #held = new Set<string>();
  /** What was read a moment ago, by its line. */
  readonly #read = new Map<string, OutboxItem[]>();
  /** Written in this run, and nowhere else than here so far, and when. Of all others, somebody may have got something. */
  readonly #fresh = new WeakMap<OutboxItem, number>();
  /** What was put on its way in this run, whatever became of that. */
  readonly #posted = new WeakSet<OutboxItem>();
  readonly #owner: LineOwner = {
    isHeld: ({ id }) => this.#held.has(id),
    follow: (items) => this.#follow(items),
    done: (item, copy) => this.#done(item, copy),
    save: () => this.#changes.save(),
    left: (item) => {
      this.#fresh.delete(item);
      this.#posted.add(item);
    },
  };

  override load(): Promise<void> {
    return this.notSent.load();
  }

  override async storeOpened(): Promise<void> {
    const { messageStore, quiet, storeBoot } = this.app;
    if (quiet.decoyActive) return;
    // A newer version may have been here before, and sends what only it knows once it is back.
    const items = (await messageStore.loadOutbox()).filter(({ kind }) => Object.hasOwn(outboxKinds, kind));
    if (!storeBoot.isOpen) return;
    this.forget();
    this.#lines = new Map();
    for (const item of items) this.#enter(item, { isFresh: false });
    // The relay may have let this device in before the chats were there.
    this.wake();
  }

  override joined(): void {
    this.listening.joined();
    this.wake();
  }

  /** Tries again what reached nobody: this may be the relay as it was, after one that had begun anew and knew nobody. */
  override accountReplaced(): void {
    const { conversations, storeBoot } = this.app;
    if (this.notSent.unreached.length === 0) return;
    const sending = storeBoot.whileOpen(async () => {
      const accounts = conversations.all.flatMap(({ contact }) => contact.accountId ?? []);
      for (const account of accounts) await this.missed.send(account);
    });
    this.app.aside("missed_fail", sending);
  }

  /** What was written just now still leaves, a text with a link without its card. */
  override async hangUp(): Promise<void> {
    await this.app.linkCards.stopWaiting();
    await this.flushOutbox();
  }

  /** The history has dropped the chat's items together with the chat. */
  override chatDeleted({ contact }: Conversation): void {
    const lines = this.#linesOf(contact.id);
    for (const line of lines) line.drop(({ outlivesChat }) => !outlivesChat);
    for (const [name, [item]] of this.#read) if (item?.chat === contact.id) this.#read.delete(name);
    this.#flushSoon(lines);
  }

  /** For the lock: nothing of it stays in memory. */
  forget(): void {
    for (const line of this.#lines?.values() ?? []) line.forget();
    this.#read.clear();
    this.#lines = undefined;
    this.#changes = new OutboxChanges(this.app);
  }

  /** Whether the outbox has read what waits. */
  get isOpen(): boolean {
    return this.#lines !== undefined;
  }

  /** Something has not left yet. */
  get outboxBusy(): boolean {
    return [...(this.#lines?.values() ?? [])].some((line) => !line.isEmpty) || !this.#changes.isEmpty;
  }

  /** Done once the items are on the disk; they leave after that. The quiet session keeps none and sends none. */
  async add(
    items: readonly OutboxItem[],
    keep: Keep = (all) => this.app.messageStore.addToOutbox(all),
  ): Promise<void> {
    const entering = this.#entering(items);
    await keep(entering);
    this.#flushSoon(new Set(entering.flatMap((item) => this.#enter(item) ?? [])));
  }

  /**
   * Adds what the user has read in a chat of two. It leaves after so many milliseconds, together with what they read by then, and nothing
   * that is written meanwhile waits behind it.
   */
  async addRead(items: readonly OutboxItem[], keep: Keep, after: number): Promise<void> {
    const entering = this.#entering(items);
    await keep(entering);
    const [first] = entering;
    // The unlock finds them on the disk.
    if (!this.#lines || !first) return;
    const name = nameOf(first);
    const waiting = this.#read.get(name);
    if (waiting) return void waiting.push(...entering);
    const all = entering;
    this.#read.set(name, all);
    this.app.clock.after(after, () => {
      // The lock has come in between, or the chat is deleted.
      if (this.#read.get(name) !== all) return;
      this.#read.delete(name);
      this.#changes.removed.push(...all.map(({ id }) => id));
      this.#follow(joinRead(all));
    });
  }

  #entering(items: readonly OutboxItem[]): OutboxItem[] {
    const { contacts, quiet } = this.app;
    if (quiet.decoyActive) return [];
    // No relay has the official account.
    return items.filter(({ to }) => !contacts.isOfficial(to)).map((item) => this.#addressed(item));
  }

  /** What is for a whole group names its members, since nobody who is added after the first try gets it with a later one. */
  #addressed(item: OutboxItem): OutboxItem {
    const group = item.to === wholeGroup && this.app.groups.groupOf(groupIdOf(item.chat) ?? "");
    return group ? { ...item, content: { ...item.content, among: [...group.members] } } : item;
  }

  /** Whether nothing of an item has left before, so that nobody can have it. */
  isFirstTry(item: OutboxItem): boolean {
    return this.#fresh.has(item);
  }

  /** Whether nothing of an item has left before, and it was written after that moment of the steady clock. */
  wasWrittenSince(item: OutboxItem, moment: number): boolean {
    return (this.#fresh.get(item) ?? Number.NEGATIVE_INFINITY) >= moment;
  }

  /** Keeps an item back, and all behind it, until the function that it gives is called or the program starts anew. */
  hold({ id, chat }: OutboxItem): () => void {
    this.#held.add(id);
    return () => {
      this.#held.delete(id);
      this.#flushSoon(this.#linesOf(chat));
    };
  }

  /** The item that takes a copy to the user's other devices; none when there are known to be none. */
  copyOf(about: Pick<OutboxItem, "chat" | "to" | "wire">, copy: Json): OutboxItem[] {
    const { devices, relayAccountId } = this.app;
    if (!relayAccountId || devices.hasOthers === false) return [];
    return [newItem("copy", { ...about, to: relayAccountId }, { to: about.to, ...copy })];
  }

  /**
   * Nothing of this message leaves any more, but for what takes it back from the other side. With `staysHere`, the user's other devices
   * still hear what becomes of it.
   */
  withdraw(chat: string, wire: string, { staysHere = false } = {}): void {
    const lines = this.#linesOf(chat);
    for (const line of lines) staysHere ? line.dropMessage(wire) : line.dropAbout(wire);
    this.#flushSoon(lines);
  }

  /** Tries all that waits. Done when each line is empty or has met something that it has to wait for. */
  async flushOutbox(): Promise<void> {
    this.#changes.save();
    const taken = await Promise.all([...(this.#lines?.values() ?? [])].map((line) => this.#flush(line)));
    const count = taken.reduce((sum, some) => sum + some, 0);
    if (count > 0) this.app.log("msg", "outbox_flushed", { count });
  }

  /** Tries all that waits, for whoever knows that something may be able to leave now, and doesn't wait for it. */
  wake(): void {
    this.app.aside("outbox_flush_fail", this.flushOutbox());
  }

  wakeChat(chat: string): void {
    this.#flushSoon(this.#linesOf(chat));
  }

  /** False once it has left or was taken back, and after the lock. */
  has(item: OutboxItem): boolean {
    return this.#lines?.get(nameOf(item))?.has(item) === true;
  }

  /** Something of this chat has yet to leave for this account. */
  hasWaiting(chat: string, to: string, kind?: OutboxItem["kind"]): boolean {
    const line = this.#lines?.get(nameOf({ chat, to }));
    return line !== undefined && (kind ? line.items.some((item) => item.kind === kind) : !line.isEmpty);
  }

  /** What of this chat has yet to leave, of that which `isMeant` names. */
  waitingIn(chat: string, isMeant: (item: OutboxItem) => boolean): OutboxItem[] {
    return this.#linesOf(chat).flatMap((line) => line.items.filter(isMeant));
  }

  wasPosted(item: OutboxItem): boolean {
    return this.#posted.has(item);
  }

  /** The chat is with another account of the same person now. What waits for the one before goes there. */
  async readdress(chat: string, from: string, to: string): Promise<void> {
    const waiting = this.waitingIn(chat, (item) => item.to === from);
    if (waiting.length === 0) return;
    await this.add(waiting.map(({ content, kind, wire }) => newItem(kind, { chat, to, wire }, content)));
    this.dropFrom(chat, waiting);
  }

  /** Takes these items of a chat out of the queue, so that they don't leave any more. */
  dropFrom(chat: string, items: readonly OutboxItem[]): void {
    const lines = this.#linesOf(chat);
    for (const line of lines) line.drop((item) => items.includes(item));
    this.#flushSoon(lines);
  }

  /** Done once a group's members have what was queued for them singly. Usually, those whose last try failed aren't waited for. */
  async flushMembers(chat: string, { heldUp = false } = {}): Promise<void> {
    const isMeant = ({ isHeldUp, to }: OutboxLine) =>
      to !== wholeGroup && to !== this.app.relayAccountId && (heldUp || !isHeldUp);
    await Promise.all(
      this.#linesOf(chat)
        .filter(isMeant)
        .map((line) => this.#flush(line)),
    );
  }

  /** Whether another member has yet to get this message of a group, or never will. */
  isOwedToOthers({ chat, id, wire = "" }: OutboxItem): boolean {
    const isOwed = (item: OutboxItem) => item.kind === "message" && item.wire === wire && item.id !== id;
    return this.notSent.wasRefused(wire) || this.#linesOf(chat).some((line) => line.items.some(isOwed));
  }

  /** Notes that an item has left. Its message shows as sent once that is on the disk. */
  markSent(item: OutboxItem): void {
    this.#changes.sent.push(item);
    if (!item.wire) return;
    this.notSent.forget(item.wire);
    this.app.redrive.noteLeft(item.wire);
  }

  /**
   * A try has failed although there was a connection. Only now is a message given up: since its first failure, the computer
   * may have been asleep or offline for most of the time.
   */
  async countFailure(chat: string, wires: readonly string[]): Promise<void> {
    this.notSent.countFailure(wires);
    const outworn = wires.filter((wire) => this.notSent.isStuck(wire));
    if (outworn.length === 0) return;
    // What some members of a group have doesn't show as not sent, so it goes on waiting for the others.
    const stored = await this.app.messageStore.messagesByWire(chat, outworn, byUser);
    const arrived = new Set(stored.flatMap(({ status, wireId }) => (status === "sending" ? [] : wireId)));
    for (const wire of outworn.filter((one) => !arrived.has(one))) {
      this.app.log("msg", "outbox_gave_up", { wire });
      this.withdraw(chat, wire);
    }
    this.app.changed();
  }

  /** Whether a message was refused for good, or given up, so that only the user can have it tried again. */
  outboxStuck({ deleted, mediaGone, mine, status, wireId }: Message): boolean {
    if (!mine || deleted || status !== "sending" || !wireId) return false;
    // A file that couldn't be sealed never leaves.
    if (mediaGone || this.notSent.wasRefused(wireId) || this.app.takenBack.has(wireId)) return true;
    return this.notSent.isStuck(wireId) && !this.#isQueued(wireId);
  }

  #isQueued(message: string): boolean {
    const isIt = ({ kind, wire }: OutboxItem) => kind === "message" && wire === message;
    return [...(this.#lines?.values() ?? [])].some((line) => line.items.some(isIt));
  }

  /** Sends a message again that hasn't left. Those that are tried together have one `batch`, so that their reader is woken once. */
  async retryStuck(conversation: Conversation, message: Message, batch?: string): Promise<void> {
    const { log, messagePins, messageStore, outgoing, takenBack } = this.app;
    const chat = conversation.contact.id;
    const to = addresseeOf(conversation);
    const { wireId: failed } = message;
    if (to === undefined || !failed || !this.outboxStuck(message) || outgoing.refusesIn(conversation)) return;
    // The other side drops what has the name of a message that was taken back.
    const wire = takenBack.has(failed) ? outgoing.newWireId() : failed;
    for (const line of this.#linesOf(chat))
      line.drop((item) => item.kind === "message" && item.wire === failed);
    const items = [newItem("message", { chat, to, wire }, { batch })];
    // The user's other devices may have a copy under the old name, since some members of a group had it.
    if (wire !== failed)
      items.push(newItem("control", { chat, to }, { siblings: { op: "unsend", target: failed } }));
    await this.add(items, async (outbox) => {
      await messageStore.insertMessage(chat, { ...message, wireId: wire }, { outbox });
      message.wireId = wire;
      this.notSent.forget(failed);
    });
    const before = { ...message, wireId: failed };
    if (wire !== failed && messagePins.isPinned(conversation, before))
      for (const one of [before, message]) await messagePins.togglePin(conversation, one);
    log("msg", "outbox_retry_asked", { wire });
    this.app.changed(message);
  }

  #done(item: OutboxItem, copy: Json | undefined): void {
    this.#changes.removed.push(item.id);
    if (copy) this.#follow(this.copyOf(item, copy));
    outboxKinds[item.kind].done?.(this.app, item);
  }

  /** Adds items that reach the disk in one write with the removal of the item that they follow. */
  #follow(items: readonly OutboxItem[]): void {
    this.#changes.added.push(...items);
    this.#flushSoon(items.flatMap((one) => this.#enter(one) ?? []));
  }

  /** While the history is closed it is enough that the item is in there. */
  #enter(item: OutboxItem, { isFresh = true } = {}): OutboxLine | undefined {
    if (!this.#lines) return undefined;
    if (isFresh) this.#fresh.set(item, this.app.clock.steady());
    outboxKinds[item.kind].entered?.(this.app, item);
    const line = this.#lines.get(nameOf(item)) ?? new OutboxLine(this.app, this.#owner, item.chat, item.to);
    this.#lines.set(nameOf(item), line);
    line.add(item);
    return line;
  }

  #linesOf(chat: string): OutboxLine[] {
    return [...(this.#lines?.values() ?? [])].filter((line) => line.chat === chat);
  }

  #flushSoon(lines: Iterable<OutboxLine>): void {
    for (const line of lines) this.app.aside("outbox_flush_fail", this.#flush(line));
  }

  async #flush(line: OutboxLine): Promise<number> {
    // Whoever sits here may not be the user any more. Only for the keys of new words is there a connection then.
    if (this.app.accountPin.isRefused) return 0;
    try {
      return await line.flush();
    } finally {
      this.#changes.save();
      if (line.isEmpty && this.#lines?.get(nameOf(line)) === line) {
        this.#lines.delete(nameOf(line));
        // Somebody may wait for it, such as an account that has to tell its groups before it ends.
        this.app.changed();
      }
    }
  }
}

function nameOf({ chat, to }: { chat: string; to: string }): string {
  return `${to} ${chat}`;
}
