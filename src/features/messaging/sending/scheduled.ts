import { Family } from "#core/family.ts";
import { asInteger, asText } from "#core/json.ts";
import { Rounds } from "#core/serial.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";

/** A text for later, as it is stored. */
export interface ScheduledSend {
  readonly id: string;
  /** The chat that it is for. */
  readonly cid: string;
  readonly text: string;
  readonly at: number;
  /** What it answers: the words, and the message. */
  readonly reply?: string | undefined;
  readonly rw?: string | undefined;
  /** The wire id of the message that it is just becoming. */
  readonly mid?: string | undefined;
}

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
    await this.#save();
  }

  /** False for an empty text. A time that has passed already is due at once. */
  async scheduleSend(
    { contact }: Conversation,
    text: string,
    at: number,
    { reply, rw }: Pick<ScheduledSend, "reply" | "rw"> = {},
  ): Promise<boolean> {
    const { clock, log } = this.app;
    const trimmed = text.trim();
    if (!trimmed) return false;
    await this.#ensureRead();
    const id = this.#newId(at);
    this.scheduledSends.push({ id, cid: contact.id, text: trimmed, at, reply, rw });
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

  scheduledFor(conversation: string): ScheduledSend[] {
    return this.scheduledSends.filter(({ cid }) => cid === conversation);
  }

  sweepScheduledSends(): Promise<void> {
    return this.#sweeps.run();
  }

  async #sweep(): Promise<void> {
    const { clock, quiet, storeBoot } = this.app;
    const nextDue = () => this.scheduledSends.find(({ at }) => at <= clock.now());
    if (quiet.decoyActive) return;
    // The lock may take the chats away in between: what is left then goes once they are back.
    for (let entry = nextDue(); entry && storeBoot.isOpen; entry = nextDue()) {
      await this.#send(entry);
      this.app.changed();
    }
  }

  /** It knows its message before that is there, so that an end in between neither loses nor doubles it. */
  async #send(entry: ScheduledSend): Promise<void> {
    const { conversations, linkCards, log, messageStore, outgoing, storeBoot } = this.app;
    const { cid, id, mid = outgoing.newWireId(), reply, rw, text } = entry;
    await this.#replace(id, { ...entry, mid });
    const isThere = (await messageStore.knownWire(cid, mid, "")) !== undefined;
    // The lock may have taken the chats meanwhile, or the user the text.
    if (!storeBoot.isOpen || !this.scheduledSends.some((one) => one.id === id)) return;
    const conversation = conversations.byId(cid);
    const options = { replyToText: reply, replyToWire: rw, wireId: mid };
    if (conversation && !isThere) await linkCards.sendMessageWithCard(conversation, text, options);
    await this.#replace(id);
    log("msg", conversation ? "schedule_fired" : "schedule_dropped_no_chat", {});
  }

  /** Without another one in its place, an entry is gone. */
  async #replace(id: string, ...entries: ScheduledSend[]): Promise<void> {
    this.scheduledSends = this.scheduledSends.flatMap((entry) => (entry.id === id ? entries : entry));
    await this.#save();
  }

  async #save(): Promise<void> {
    await this.app.secureStore.scheduledSends.save(this.scheduledSends);
  }

  /** Before anything is changed, or what is stored would be lost. */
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
  const at = asInteger(stored.at);
  if (!id || !cid || !text || at === undefined) return [];
  const [reply, rw, mid] = [stored.reply, stored.rw, stored.mid].map(asText);
  return [{ id, cid, text, at, reply, rw, mid }];
}
