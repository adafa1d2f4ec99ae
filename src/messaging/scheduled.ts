import { Family } from "../app/family.ts";
import { asInteger, asText } from "../crypto/encoding.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Json } from "../records/message.ts";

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
}

/** Holds texts that the user wrote for later, and sends them when their time has come. */
export class Scheduled extends Family {
  scheduledSends: ScheduledSend[] = [];
  #read: Promise<void> | undefined;

  async load(): Promise<void> {
    await this.#ensureRead();
  }

  /** False for an empty text. A time that has passed already is due at once. */
  async scheduleSend(
    { contact }: Conversation,
    text: string,
    at: number,
    { reply, rw }: Pick<ScheduledSend, "reply" | "rw"> = {},
  ): Promise<boolean> {
    const { clock, log, outgoing } = this.app;
    const trimmed = text.trim();
    if (!trimmed) return false;
    const id = `${outgoing.newLocalId("sch")}_${at}`;
    this.scheduledSends.push({ id, cid: contact.id, text: trimmed, at, reply, rw });
    await this.#persist();
    log("msg", "scheduled", { in_s: Math.trunc((at - clock.now()) / 1000) });
    this.app.changed();
    return true;
  }

  async cancelScheduled(id: string): Promise<void> {
    this.scheduledSends = this.scheduledSends.filter((entry) => entry.id !== id);
    await this.#persist();
    this.app.log("msg", "schedule_cancelled", {});
    this.app.changed();
  }

  scheduledFor(conversation: string): ScheduledSend[] {
    return this.scheduledSends.filter(({ cid }) => cid === conversation);
  }

  async sweepScheduledSends(): Promise<void> {
    const { clock, conversations, linkCards, log, quiet, storeBoot } = this.app;
    const isDue = ({ at }: ScheduledSend) => at <= clock.now();
    if (quiet.decoyActive || !this.scheduledSends.some(isDue)) return;
    // The lock may take the chats away in between: what is left then goes once they are back.
    while (storeBoot.isOpen) {
      const entry = this.scheduledSends.find(isDue);
      if (!entry) break;
      this.scheduledSends = this.scheduledSends.filter((one) => one !== entry);
      const { cid, reply, rw, text } = entry;
      const conversation = conversations.byId(cid);
      if (conversation)
        await linkCards.sendMessageWithCard(conversation, text, { replyToText: reply, replyToWire: rw });
      log("msg", conversation ? "schedule_fired" : "schedule_dropped_no_chat", {});
    }
    await this.#persist();
    this.app.changed();
  }

  /** Never before what was stored has been read, or that would be lost. */
  async #persist(): Promise<void> {
    await this.#ensureRead();
    await this.app.secureStore.scheduledSends.save(this.scheduledSends);
  }

  #ensureRead(): Promise<void> {
    this.#read ??= this.#readStored();
    return this.#read;
  }

  async #readStored(): Promise<void> {
    const stored = await this.app.secureStore.scheduledSends.read();
    this.scheduledSends = [...stored.flatMap(scheduledSendOf), ...this.scheduledSends];
  }
}

function scheduledSendOf(stored: Json): ScheduledSend[] {
  const [id, cid, text] = [stored.id, stored.cid, stored.text].map(asText);
  const at = asInteger(stored.at);
  if (!id || !cid || !text || at === undefined) return [];
  return [{ id, cid, text, at, reply: asText(stored.reply), rw: asText(stored.rw) }];
}
