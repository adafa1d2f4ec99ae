import { Family } from "#core/family.ts";
import { type Conversation, isForNotes, isGroup, syncKeyFor } from "#records/conversation.ts";
import { holdsAfter, type Moment } from "#records/last-change.ts";
import { beginTime, isOver, type Json, type Message, withChatTimer } from "#records/message.ts";
import type { ReadMessage } from "../kinds/read-message.ts";
import { nextTime } from "../receiving/control.ts";

/** How long new messages of a chat stay, on both sides. */
export class Disappearing extends Family {
  /** Seconds, by the ids of chats. A chat without one keeps its messages. */
  #timers = new Map<string, number>();
  /** What seems to have had its time, by the ids of chats and messages. It is still in the history. */
  readonly #hidden: [chat: string, message: string][] = [];

  /** Also after a backup was restored. */
  override async load(): Promise<void> {
    this.#timers = await this.app.secureStore.disappearing.read();
  }

  override joined(): void {
    this.app.aside("sweep_fail", this.sweepExpiredMessages());
  }

  /** That of a group stays as long as the user is in it: the next message brings the chat back. */
  override async chatDeleted({ contact }: Conversation): Promise<void> {
    if (!isGroup(contact)) await this.#forget(contact.id);
  }

  override groupForgotten(groupId: string): Promise<void> {
    return this.#forget(`g:${groupId}`);
  }

  /** 0 when messages stay. What a work account writes stays no longer than its organisation allows. */
  disappearForId(conversation: string): number {
    return this.timerFor(conversation);
  }

  /** The same for a message that has a timer of its own. */
  timerFor(conversation: string, own = this.chosenFor(conversation)): number {
    return isForNotes({ id: conversation }) ? own : this.app.orgs.capTimer(own);
  }

  /** What the people in the chat have chosen, whatever holds for the user's account. */
  chosenFor(conversation: string): number {
    return this.#timers.get(conversation) ?? 0;
  }

  /** Why the user may not set the timer of this chat. */
  refusalFor({ contact, group }: Conversation): string | undefined {
    const may = !isGroup(contact) || group?.admins.includes(this.app.relayAccountId ?? "");
    return may ? undefined : "Only an admin can change disappearing messages.";
  }

  /** The user's choice, which holds at once: the other side follows it. Gives why it may not be. */
  async setDisappearing(conversation: Conversation, seconds: number): Promise<string | undefined> {
    const { id } = conversation.contact;
    const { controls, outgoing, requests, rows, secureStore } = this.app;
    const refusal = this.refusalFor(conversation);
    if (refusal) return refusal;
    const before = this.chosenFor(id);
    const setBefore = rows.timerSetAt.get(id);
    // Only a group's admins set its timer, and all members have to follow it.
    if (conversation.group) requests.acceptRequest(conversation);
    const sec = Math.max(0, seconds);
    const at = nextTime(this.app, setBefore);
    rows.timerSetAt.set(id, at);
    try {
      this.#set(id, sec);
      await Promise.all([secureStore.disappearing.save(this.#timers), rows.saved()]);
      await controls.queue(conversation, { op: "disappear", sec, at }, { siblings: true });
      this.#enter(conversation, sec, at);
    } catch (error) {
      // A timer of which the other side never hears would hold for half of the chat. Another may have come meanwhile.
      if (rows.timerSetAt.get(id) === at) {
        rows.timerSetAt.set(id, setBefore);
        await this.app.aside("disappear_fail", this.put(id, before));
      }
      throw error;
    }
    outgoing.insertSystemNotice(conversation, `You ${change(this.disappearForId(id))}`);
    this.app.log("msg", "disappear_set", { sec: seconds });
    this.app.changed(conversation);
    return undefined;
  }

  /**
   * The other side's choice, or the user's on another device. It comes twice when the relay's answer was lost, and may cross one
   * that was made here: the last one holds, and of two at once the shorter.
   */
  async followDisappearing(
    conversation: Conversation,
    who: string,
    seconds: number,
    made: Moment,
  ): Promise<void> {
    const { id } = conversation.contact;
    const { log, rows } = this.app;
    const chosen = this.chosenFor(id);
    const setAt = rows.timerSetAt.get(id);
    const isLate =
      setAt !== undefined &&
      !holdsAfter({ ...made, value: brevity(seconds) }, { at: setAt, value: brevity(chosen) });
    if (isLate) return log("msg", "late_change_drop", { what: "timer" });
    const isNews = chosen !== Math.max(0, seconds);
    rows.timerSetAt.set(id, made.at);
    await this.put(id, seconds);
    this.#enter(conversation, seconds, made.at);
    if (!isNews) return;
    // Whoever dates it back mustn't take away what was there before they could have told it.
    await this.#holdSince(conversation, Math.max(made.at, made.takenAt ?? made.at));
    this.app.outgoing.insertSystemNotice(conversation, `${who} ${change(seconds)}`);
    this.app.changed(conversation);
  }

  /**
   * For somebody with whom there is no chat here, or none any more: they may set the timer before they write, and the user on another
   * device. The chat that begins then takes it from the book.
   */
  async noteForNextChat(account: string, seconds: number, made: Moment): Promise<void> {
    const { book, protection, rows } = this.app;
    const key = syncKeyFor("", account) ?? "";
    const last = book.last("timer", key);
    const isLate =
      last &&
      !holdsAfter(
        { ...made, value: brevity(seconds) },
        { at: last.at, value: brevity(Number(last.value ?? 0)) },
      );
    const known = book.all.flatMap(([kind, subject]) =>
      kind === "timer" && subject.startsWith("a:") ? subject.slice(2) : [],
    );
    if (isLate || !(last || protection.mayAsk(account, known))) return;
    book.heard("timer", key, seconds || null, made.at);
    await rows.saved();
  }

  /** What tells somebody in this chat who may have missed it. Nothing where no timer was ever set. */
  controlFor(conversation: string): Json | undefined {
    const at = this.app.rows.timerSetAt.get(conversation);
    return at === undefined ? undefined : { op: "disappear", sec: this.chosenFor(conversation), at };
  }

  /** For those whom the user has just added. The others know it, and nothing shows there. */
  async tellAgain(conversation: Conversation): Promise<void> {
    const { id } = conversation.contact;
    const sec = this.chosenFor(id);
    const at = this.app.rows.timerSetAt.get(id);
    if (sec > 0)
      await this.app.controls.queue(conversation, { op: "disappear", sec, at }, { siblings: false });
  }

  /** What was chosen before this device had the chat. */
  async recall({ contact: { id } }: Conversation, seconds: number, at: number): Promise<void> {
    const { rows } = this.app;
    if ((rows.timerSetAt.get(id) ?? 0) > at) return;
    if (at > 0) rows.timerSetAt.set(id, at);
    await this.put(id, seconds);
  }

  /**
   * When a message that has just come is over; 0 for never. Whoever wrote it without a timer may not have heard yet of the one that the
   * chat had by then.
   */
  async expiryOf({ contact }: Conversation, read: ReadMessage, sentAt = 0): Promise<number> {
    const { endings, outgoing, rows } = this.app;
    const setAt = rows.timerSetAt.get(contact.id) ?? Number.POSITIVE_INFINITY;
    const isLate = sentAt > setAt && withChatTimer.has(read.fields.mediaKind);
    const lasts = read.ttl || (isLate ? this.chosenFor(contact.id) : 0);
    if (lasts > 0) await endings.learnTime();
    return outgoing.expiryFrom(lasts);
  }

  /** This device hears only now of the timer that its chat has had since then. What was written there meanwhile goes by it too. */
  async #holdSince(conversation: Conversation, setAt: number): Promise<void> {
    const { connection, endings, messageStore } = this.app;
    const { id } = conversation.contact;
    const lasts = this.chosenFor(id) * 1000;
    if (lasts === 0) return;
    await endings.learnTime();
    const now = connection.sharedNow;
    const changed = new Set(await messageStore.setTimerSince(id, setAt, lasts, now));
    for (const message of conversation.messages) {
      if (!changed.has(message.id)) continue;
      message.expiresAt = -lasts;
      if (message.status !== "sending") beginTime(message, now);
      this.app.changed(message);
    }
  }

  /** For devices that join the account later: those that are there hear of it by the same control as the other side. */
  #enter({ contact: { accountId, id } }: Conversation, seconds: number, at: number): void {
    const key = syncKeyFor(id, accountId);
    if (key !== undefined) this.app.book.heard("timer", key, seconds || null, at);
  }

  /** Takes away what has had its time, with its files. */
  async sweepExpiredMessages(): Promise<void> {
    const { connection, endings, messageStore } = this.app;
    const due = await messageStore.loadExpiredMessages(connection.sharedNow).catch(() => []);
    // At a start, the chats wait for this, and the relay may not answer.
    if (due.length > 0 && connection.channelJoined) await endings.learnTime();
    if (endings.mayDelete) {
      await this.#sweep(endings.now);
      await this.#bringBack();
    } else this.#hidden.push(...this.#pruneExpiredInMemory(endings.now));
  }

  /** For what is read from the history between two sweeps. */
  hides({ contact, removed }: Conversation, message: Message): boolean {
    if (!isOver(message, this.app.endings.now)) return false;
    removed.add(message.id);
    this.#hidden.push([contact.id, message.id]);
    return true;
  }

  /** What is still in the history had its time on a wrong clock only. */
  async #bringBack(): Promise<void> {
    const { conversations, messageStore } = this.app;
    for (const [id, messageId] of this.#hidden.splice(0)) {
      const message = await messageStore.messageRef(id, `local:${messageId}`);
      const chat = conversations.byId(id);
      if (!message || !chat?.removed.has(messageId)) continue;
      conversations.place(chat, message);
      this.app.changed(chat);
    }
  }

  async #sweep(now: number): Promise<void> {
    try {
      let gone = 0;
      // Some at a time, so that others get their turn.
      for (let some = await this.#purge(now); some > 0; some = await this.#purge(now)) gone += some;
      if (gone > 0) this.app.log("msg", "disappear_purge", { n: gone });
    } finally {
      this.#pruneExpiredInMemory(now);
    }
  }

  /** Gives how many it has taken away. */
  async #purge(now: number): Promise<number> {
    const { media, messageStore, storage } = this.app;
    // Asked in one go, or a download that ends in between would leave a file that neither list has.
    const [expired, unfetched] = await Promise.all([
      messageStore.loadExpiredMessages(now).catch(() => []),
      messageStore.unfetchedMediaExpired(now).catch(() => []),
    ]);
    if (expired.length === 0) return 0;
    await media.files.eraseAll(unfetched);
    for (const { mediaPath } of expired) await storage.deleteSealed(mediaPath ?? undefined);
    await this.#lowerUnread(await messageStore.purgeExpiredMessages(now));
    await media.files.deleteGone();
    return expired.length;
  }

  /** Or a chat would count messages that nobody can read any more. */
  async #lowerUnread(gone: ReadonlyMap<string, number>): Promise<void> {
    const { conversations, messageStore } = this.app;
    for (const [id, count] of gone) {
      const conversation = conversations.byId(id);
      if (!conversation || count === 0) continue;
      conversation.unread = Math.max(0, conversation.unread - count);
      this.app.changed(conversation);
      await messageStore.setUnread(id, conversation.unread);
    }
  }

  #pruneExpiredInMemory(now: number): [chat: string, message: string][] {
    const { conversations, notices } = this.app;
    return conversations.all.flatMap((conversation) => {
      const gone = conversations.takeOut(conversation, (message) => isOver(message, now));
      for (const message of gone) notices.retractMsgNotif(conversation, message);
      if (gone.length > 0) this.app.changed(conversation);
      return gone.map(({ id }): [string, string] => [conversation.contact.id, id]);
    });
  }

  async #forget(id: string): Promise<void> {
    if (this.#timers.has(id)) await this.put(id, 0);
  }

  async put(conversation: string, seconds: number): Promise<void> {
    this.#set(conversation, seconds);
    await this.app.secureStore.disappearing.keep(this.#timers);
  }

  #set(conversation: string, seconds: number): void {
    if (seconds > 0) this.#timers.set(conversation, seconds);
    else this.#timers.delete(conversation);
  }
}

/** The shorter, the larger. Without a timer, messages stay longest. */
function brevity(seconds: number): number {
  return seconds > 0 ? -seconds : Number.NEGATIVE_INFINITY;
}

function change(seconds: number): string {
  return seconds > 0
    ? `set disappearing messages to ${disappearLabel(seconds)}`
    : "turned off disappearing messages";
}

const units = [
  ["day", 86_400],
  ["hour", 3600],
  ["minute", 60],
  ["second", 1],
] as const;

/** "7 days", in the largest unit that fits without a rest. */
export function disappearLabel(seconds: number): string {
  const [name, length] = units.find(([, length]) => seconds % length === 0) ?? ["second", 1];
  if (seconds <= 0) return "Off";
  const count = seconds / length;
  return `${count} ${name}${count === 1 ? "" : "s"}`;
}
