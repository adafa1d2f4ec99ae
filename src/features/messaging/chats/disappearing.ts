import { Family } from "#core/family.ts";
import { asObject } from "#core/json.ts";
import { type Conversation, isForNotes, isGroup, syncKeyFor } from "#records/conversation.ts";
import { holdsAfter, isAhead, leeway, type Moment } from "#records/last-change.ts";
import { beginTime, isOver, type Json, type Message, unsaid } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { endOf, settingFor, type TimerSetting, untold, withSetting } from "#records/timer-setting.ts";
import type { ReadMessage } from "../kinds/read-message.ts";
import { nextTime } from "../receiving/control.ts";

/** How long new messages of a chat stay, on both sides. */
export class Disappearing extends Family {
  /** Seconds, by the ids of chats. A chat without one keeps its messages. */
  #timers = new Map<string, number>();
  /** What seems to have had its time, by the ids of chats and messages. It is still in the history. */
  readonly #hidden: [chat: string, message: string][] = [];

  override async load(): Promise<void> {
    this.#timers = await this.app.secureStore.disappearing.read();
  }

  override joined(): void {
    this.app.aside("sweep_fail", this.sweepExpiredMessages());
  }

  /** Forgets the timer of a deleted chat. That of a group stays as long as the user is in it: the next message brings the chat back. */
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

  /** How long a message with a timer of its own lasts, in seconds: no longer than the organisation of a work account allows. */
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
    const settingsBefore = this.#settingsOf(id);
    // Only a group's admins set its timer, and all members have to follow it.
    if (conversation.group) requests.acceptRequest(conversation);
    const sec = Math.max(0, seconds);
    const at = nextTime(this.app, this.setAt(id));
    rows.timerSettings.set(id, withSetting(settingsBefore, { seconds: sec, at, since: untold }));
    try {
      this.#set(id, sec);
      await Promise.all([secureStore.disappearing.save(this.#timers), rows.saved()]);
      await controls.queue(conversation, { op: "disappear", sec, at }, { siblings: true });
      this.#enter(conversation, sec, at);
    } catch (error) {
      // A timer of which the other side never hears would hold for half of the chat. Another may have come meanwhile.
      if (this.setAt(id) === at) {
        rows.timerSettings.set(id, settingsBefore);
        await this.app.aside("disappear_fail", this.put(id, before));
      }
      throw error;
    }
    outgoing.insertSystemNotice(conversation, `You ${change(this.disappearForId(id))}`);
    this.app.log("msg", "disappear_set", { sec: seconds });
    this.app.changed(conversation);
    return undefined;
  }

  /** The relay has taken the user's choice. */
  noteTold({ chat, content }: OutboxItem): void {
    const { connection, rows } = this.app;
    const ctl = asObject(content.ctl);
    const told = this.#settingsOf(chat).find(({ at, since }) => since === untold && at === ctl?.at);
    if (ctl?.op !== "disappear" || !told) return;
    const since = connection.sharedNow;
    rows.timerSettings.set(chat, withSetting(this.#settingsOf(chat), { ...told, since }));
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
    // Another may come while the relay is asked, so nothing is compared before.
    if (seconds > 0) await this.app.endings.learnTime();
    const chosen = this.chosenFor(id);
    const setAt = this.setAt(id);
    const isLate =
      setAt !== undefined &&
      !holdsAfter({ ...made, value: brevity(seconds) }, { at: setAt, value: brevity(chosen) });
    if (isLate) this.app.log("msg", "late_change_drop", { what: "timer" });
    else this.#enter(conversation, seconds, made.at);
    // Whoever dates it back mustn't take away what was there before they could have told it.
    const since = Math.max(made.at, made.takenAt ?? made.at);
    if (made.at !== setAt || !isLate) await this.#follow(conversation, { seconds, at: made.at, since });
    if (isLate || chosen === Math.max(0, seconds)) return;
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

  /** When the timer of a chat was set last; nothing where it never was. */
  setAt(conversation: string): number | undefined {
    return this.app.rows.timerSettings.get(conversation)?.at(-1)?.at;
  }

  /** A time that comes of a clock that was ahead would hold against all that is set until then. */
  dateNoLater(now: number): void {
    const { timerGaps, timerSettings } = this.app.rows;
    for (const [chat, until] of [...timerGaps.all]) if (isAhead(until, now)) timerGaps.set(chat, now);
    for (const [chat, settings] of [...timerSettings.all])
      if (settings.some(({ at }) => isAhead(at, now)))
        timerSettings.set(
          chat,
          settings.map((one) => (isAhead(one.at, now) ? { ...one, at: now } : one)),
        );
  }

  /** What tells somebody in this chat who may have missed it. Nothing where no timer was ever set. */
  controlFor(conversation: string): Json | undefined {
    const at = this.setAt(conversation);
    return at === undefined ? undefined : { op: "disappear", sec: this.chosenFor(conversation), at };
  }

  /**
   * For those whom the user has just added, who may know an earlier one from when they were there before. The others know it, and nothing shows
   * there.
   */
  async tellAgain(conversation: Conversation): Promise<void> {
    const { id } = conversation.contact;
    const sec = this.chosenFor(id);
    const at = this.setAt(id);
    if (sec > 0 || at !== undefined)
      await this.app.controls.queue(conversation, { op: "disappear", sec, at }, { siblings: false });
  }

  /** What was chosen before this device had the chat, or while it was away. It takes nothing away that was written until now. */
  async recall(conversation: Conversation, seconds: number, at: number): Promise<void> {
    const { id } = conversation.contact;
    if ((this.setAt(id) ?? 0) > at) return;
    if (at === 0) await this.put(id, seconds);
    else await this.#follow(conversation, { seconds, at, since: this.app.connection.sharedNow });
  }

  /**
   * This device may lack settings of these chats that the others know, as after too long an absence. So what waits here, and what the user writes
   * from now on, stays everywhere as long as they mean it to: it says that they know all that was set until now.
   */
  async keepAsWritten(chats: readonly Conversation[]): Promise<void> {
    const { connection, messageStore, rows, storeBoot } = this.app;
    const now = connection.sharedNow;
    for (const { contact, messages } of chats) {
      rows.timerGaps.set(contact.id, now);
      for (const message of messages)
        if (message.status === "sending" && message.timerSetAt !== undefined) message.timerSetAt = now;
    }
    const ids = chats.map(({ contact }) => contact.id);
    await storeBoot.whileOpen(() => messageStore.keepTimersOfWaiting(ids, now));
    await rows.saved();
  }

  /** The setting by which a new message goes that takes its chat's timer. None where the user's organisation has a say in it. */
  settingOf(conversation: string): number | undefined {
    if (this.app.orgs.capTimer(0) > 0) return undefined;
    return Math.max(this.setAt(conversation) ?? 0, this.app.rows.timerGaps.get(conversation) ?? 0);
  }

  /** When a message that has just come is over, and by which setting: of those that its writer knew and this device knows, the later one. */
  async timerOf(
    { contact: { id } }: Conversation,
    { fields: { timerSetAt }, ttl }: ReadMessage,
    sentAt = 0,
  ): Promise<Pick<Message, "expiresAt" | "timerSetAt">> {
    const { endings, outgoing } = this.app;
    const later = settingFor(this.#settingsOf(id), timerSetAt, sentAt);
    const lasts = later ? later.seconds : ttl;
    if (lasts > 0) await endings.learnTime();
    return {
      expiresAt: outgoing.expiryFrom(lasts),
      timerSetAt: later && timerSetAt !== unsaid ? later.at : timerSetAt,
    };
  }

  #settingsOf(conversation: string): readonly TimerSetting[] {
    const kept = this.app.rows.timerSettings.get(conversation) ?? [];
    return kept.map(({ at, seconds = this.chosenFor(conversation), since }) => ({ at, seconds, since }));
  }

  /**
   * Takes another device's setting of a timer. It holds for what was written there until the next one did, also where that is here already.
   * One that comes again changes nothing.
   */
  async #follow(conversation: Conversation, setting: TimerSetting): Promise<void> {
    const { connection, messageStore, rows } = this.app;
    const { at: setAt, seconds, since } = setting;
    const { id } = conversation.contact;
    const known = this.#settingsOf(id).filter(({ at }) => !isAhead(at, connection.sharedNow));
    if (known.some((one) => one.at === setAt && one.seconds === seconds && one.since <= since)) return;
    const settings = withSetting(known, setting);
    rows.timerSettings.set(id, settings);
    const lasts = seconds * 1000;
    const now = connection.sharedNow;
    // What is dated later was here before the relay's clock was set back.
    const until = Math.min(endOf(settings, setting), now + leeway);
    const times = { lasts, setAt, since, until };
    const isLast = settings.at(-1) === setting;
    const [changed] = await Promise.all([
      messageStore.followTimer(id, times, now),
      isLast && this.put(id, seconds),
    ]);
    const ids = new Set(changed);
    for (const message of conversation.messages) {
      if (!ids.has(message.id)) continue;
      message.expiresAt = 0 - lasts;
      if (message.timerSetAt !== unsaid) message.timerSetAt = setAt;
      if (message.status !== "sending") beginTime(message, now);
      this.app.changed(message);
    }
    await rows.saved();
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

  /** Hides a message that is over, and gives whether it is. For what is read from the history between two sweeps. */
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

  /** Takes messages that are gone out of the unread counts: nobody can read them any more. */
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
