import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asInteger, asText } from "#core/json.ts";
import { Rounds } from "#core/serial.ts";
import type { Conversation } from "#records/conversation.ts";
import { byUser, isBy, type Json } from "#records/message.ts";
import { isProfilePhotoWire } from "#records/profile-photo-wire.ts";
import { quoteOf } from "../kinds/message-kinds.ts";
import { mayQuote } from "../messages/may-quote.ts";
import { addresseeOf } from "./outbox/outbox-kinds.ts";
import type { TextOptions } from "./outgoing.ts";

/** A text for later, as it is stored. */
export interface ScheduledSend {
  readonly id: string;
  /** The chat that it is for. */
  readonly cid: string;
  readonly text: string;
  readonly at: number;
  /** By how many milliseconds the clock here was ahead of the relay's when that was chosen, where it was known. */
  readonly lead?: number | undefined;
  /** What it answers: the words, and the message, by its wire id or without one its id. */
  readonly reply?: string | undefined;
  readonly rw?: string | undefined;
  /** Who wrote that message, where it matters: an account, or nobody for the user. */
  readonly ra?: string | undefined;
  /** What its reader may not do with it. */
  readonly perms?: number | undefined;
  /**
   * The wire id of the message that it becomes. Should it go a second time, as after a kill or from an older copy of the data folder, it
   * passes for a repeat.
   */
  readonly mid: string;
  /**
   * Velmura was open when its time had come, or within a day of that, and had no connection. So it goes with the next one, however late that
   * is, like any text that is written offline.
   */
  readonly due?: boolean | undefined;
  /** Its time has come, it didn't leave, and the chat has said why. From then on it only goes when the user sends it. */
  readonly held?: boolean | undefined;
}

type Quote = Pick<TextOptions, "replyToText" | "replyToWire">;

/** Whoever reads "See you tonight!" days later is misled by it. */
const longestLate = day;

const late =
  "A scheduled text wasn’t sent, since its time was more than a day ago. It waits below until you send or cancel it.";
const blocked =
  "A scheduled text wasn’t sent, since you blocked this :Handle. It waits below until you send or cancel it.";
const closed = "A scheduled text wasn’t sent, since you can’t write in this group any more.";

/** Holds texts that the user wrote for later, and sends them when their time has come. */
export class Scheduled extends Family {
  scheduledSends: ScheduledSend[] = [];
  #read: Promise<void> | undefined;
  readonly #sweeps = new Rounds(() => this.#sweep());

  override async load(): Promise<void> {
    await this.#ensureRead();
  }

  override async chatDeleted({ contact: { id } }: Conversation): Promise<void> {
    if (this.scheduledFor(id).length === 0) return;
    this.scheduledSends = this.scheduledSends.filter(({ cid }) => cid !== id);
    await this.app.secureStore.scheduledSends.keep(this.scheduledSends);
  }

  /** False for an empty text. A time that has passed already is due at once. */
  async scheduleSend(
    { contact }: Conversation,
    text: string,
    at: number,
    { perms, ra, reply, rw }: Pick<ScheduledSend, "perms" | "ra" | "reply" | "rw"> = {},
  ): Promise<boolean> {
    const { clock, connection, log } = this.app;
    const trimmed = text.trim();
    if (!trimmed) return false;
    await this.#ensureRead();
    const id = this.#newId(at);
    const lead = connection.isClockDoubtful ? undefined : Math.max(0, clock.now() - connection.toldByRelay);
    const mid = this.app.outgoing.newWireId();
    this.scheduledSends.push({ id, cid: contact.id, text: trimmed, at, lead, reply, rw, ra, perms, mid });
    try {
      await this.#save();
    } catch (error) {
      // The user still has the text, and will send it again.
      this.scheduledSends = this.scheduledSends.filter((entry) => entry.id !== id);
      throw error;
    }
    log("msg", "scheduled", { in_s: Math.trunc((at - clock.now()) / 1000) });
    this.app.changed();
    return true;
  }

  /** The counter knows what is in the chats, and may give a number again that only an entry has. */
  #newId(at: number): string {
    const id = `${this.app.outgoing.newLocalId("sch")}_${at}`;
    return this.scheduledSends.some((entry) => entry.id === id) ? this.#newId(at) : id;
  }

  async cancelScheduled(id: string): Promise<void> {
    await this.#ensureRead();
    await this.#replace(id);
    this.app.log("msg", "schedule_cancelled", {});
    this.app.changed();
  }

  /** Puts it back as it was. Should it have left after all, its wire id keeps it from leaving again. */
  async undoCancel(entry: ScheduledSend): Promise<void> {
    this.scheduledSends = [...this.scheduledSends, entry];
    this.app.changed();
    await this.app.secureStore.scheduledSends.keep(this.scheduledSends);
  }

  /** Sends one that was held. Gives a text for the user when they still can't write there. */
  async sendHeld({ cid, id }: ScheduledSend): Promise<string | undefined> {
    const { blocks, conversations } = this.app;
    const conversation = conversations.byId(cid);
    const entry = this.scheduledSends.find((one) => one.id === id);
    if (!conversation || !entry) return undefined;
    if (blocks.isBlocked(conversation.contact.accountId)) return "Unblock them to send it";
    const obstacle = this.#obstacleIn(conversation);
    if (!obstacle) await this.#sendIn(conversation, entry);
    this.app.changed();
    return obstacle;
  }

  scheduledFor(conversation: string): ScheduledSend[] {
    return this.scheduledSends.filter(({ cid }) => cid === conversation);
  }

  sweepScheduledSends(): Promise<void> {
    return this.#sweeps.run();
  }

  async #sweep(): Promise<void> {
    const { connection, quiet, storeBoot } = this.app;
    const isDue = (entry: ScheduledSend) => !entry.held && this.#lateness(entry) >= 0;
    if (quiet.decoyActive || !this.scheduledSends.some(isDue)) return;
    if (connection.channelJoined) await connection.checkClock();
    for (const { id } of this.scheduledSends.filter(isDue)) {
      // Meanwhile the user may have taken it back, or the lock the chats: what is left then goes once they are back.
      const entry = this.scheduledSends.find((one) => one.id === id && isDue(one));
      if (entry && storeBoot.isOpen) await this.#send(entry);
    }
  }

  /** For how long it has been due. A clock that was set ahead since would have it leave too early. */
  #lateness({ at, lead }: ScheduledSend): number {
    const { clock, connection } = this.app;
    const here = clock.now() - at;
    return lead === undefined ? here : Math.min(here, connection.toldByRelay - at + lead);
  }

  async #send(entry: ScheduledSend): Promise<void> {
    const { connection, conversations, log, outbox } = this.app;
    const conversation = conversations.byId(entry.cid);
    const isForOthers = conversation && addresseeOf(conversation) !== undefined;
    const isLate = !entry.due && this.#lateness(entry) > longestLate;
    // The clock may have started ahead, and the user may have blocked its reader on another device.
    if (isForOthers && (!connection.channelJoined || outbox.listening.isCatchingUp)) {
      if (!entry.due && !isLate) await this.#replace(entry.id, { ...entry, due: true });
      return;
    }
    const why = conversation && (this.#obstacleIn(conversation) ?? (isLate && late));
    if (!conversation) {
      await this.#replace(entry.id);
      log("msg", "schedule_dropped_no_chat", {});
    } else if (!why || (await this.#hasLeft(entry))) await this.#sendIn(conversation, entry);
    else {
      await this.#replace(entry.id, { ...entry, held: true });
      this.app.outgoing.insertSystemNotice(conversation, why);
      log("msg", "schedule_held", {});
    }
    this.app.changed();
  }

  /** Whether a scheduled text has left already: an earlier run may have ended right after that. */
  async #hasLeft({ cid, mid }: ScheduledSend): Promise<boolean> {
    return (await this.app.messageStore.knownWire(cid, mid, byUser)) !== undefined;
  }

  /** Why the user can't write there. */
  #obstacleIn({ contact, group }: Conversation): string | undefined {
    const { blocks, groups } = this.app;
    if (blocks.isBlocked(contact.accountId)) return blocked;
    return group && groups.sending.refusalFor(group) && closed;
  }

  async #sendIn(conversation: Conversation, entry: ScheduledSend): Promise<void> {
    const { linkCards, log, storeBoot } = this.app;
    const { id, mid, perms, text } = entry;
    const isThere = await this.#hasLeft(entry);
    const quote = isThere ? undefined : await this.#quoteFor(conversation, entry);
    // The lock may have taken the chats meanwhile, or the user the text.
    if (!storeBoot.isOpen || !this.scheduledSends.some((one) => one.id === id)) return;
    const isSent =
      isThere || (await linkCards.sendMessageWithCard(conversation, text, { ...quote, perms, wireId: mid }));
    if (!isSent) return;
    await this.#replace(id);
    log("msg", "schedule_fired", {});
  }

  /** The quote of the answered message as it is now: what its author has taken back or changed since must not be published again. */
  async #quoteFor(
    conversation: Conversation,
    { cid, ra, reply, rw }: ScheduledSend,
  ): Promise<Quote | undefined> {
    if (rw === undefined) return undefined;
    if (isProfilePhotoWire(rw)) return { replyToText: reply, replyToWire: rw };
    // A message on a damaged page isn't quoted. It would keep this text here for good, and all that are due after it.
    const named = await this.app.messageStore.messagesNamed(cid, [rw]).catch(() => []);
    const answered = named.find((message) => ra === undefined || isBy(message, ra));
    if (!answered || !mayQuote(this.app, conversation, answered)) return undefined;
    return { replyToText: quoteOf(answered), replyToWire: rw };
  }

  /** Without another one in its place, an entry is gone: one that was taken back doesn't leave, whatever the disk says. */
  async #replace(id: string, ...entries: ScheduledSend[]): Promise<void> {
    this.scheduledSends = this.scheduledSends.flatMap((entry) => (entry.id === id ? entries : entry));
    await this.app.secureStore.scheduledSends.keep(this.scheduledSends);
  }

  async #save(): Promise<void> {
    await this.app.secureStore.scheduledSends.save(this.scheduledSends);
  }

  /** Reads what is stored before anything is changed, or it would be lost. */
  #ensureRead(): Promise<void> {
    this.#read ??= this.#readStored();
    return this.#read;
  }

  async #readStored(): Promise<void> {
    const stored = await this.app.secureStore.scheduledSends.read();
    this.scheduledSends = stored.flatMap(scheduledSendOf);
  }
}

function scheduledSendOf(stored: Json): ScheduledSend[] {
  const [id, cid, text] = [stored.id, stored.cid, stored.text].map(asText);
  const [at, lead, perms] = [stored.at, stored.lead, stored.perms].map(asInteger);
  if (!id || !cid || !text || at === undefined) return [];
  const [reply, rw, ra, mid = id] = [stored.reply, stored.rw, stored.ra, stored.mid].map(asText);
  const due = stored.due === true;
  const held = stored.held === true;
  return [{ id, cid, text, at, lead, reply, rw, ra, perms, mid, due, held }];
}
