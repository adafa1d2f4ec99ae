import type { ReplyRef as MediaReply, PictureOptions } from "#features/media/sending/sending.ts";
import { mayQuote } from "#features/messaging/messages/may-quote.ts";
import type { Message } from "#records/message.ts";
import type { Armed } from "#records/unsent.ts";
import { replyQuoteSnippet } from "../bubble/quote/reply-quote.ts";
import type { Visit } from "../visit.ts";
import { eitherOf } from "./drafts/drafts.ts";

/** What a message says of the one that it answers. */
export interface ReplyRef {
  /** Its words, in one line. */
  readonly reply: string;
  /** Its wire id, or without one its id here. */
  readonly rw: string;
}

export interface OneShotOptions {
  readonly replyTo: Message | undefined;
  readonly viewOnce: boolean;
  /** Seconds; with 0 the timer of the chat holds. */
  readonly msgTtlSec: number;
}

const nothingArmed: OneShotOptions = { replyTo: undefined, viewOnce: false, msgTtlSec: 0 };

/** Options that apply to the next message only. */
export class OneShot {
  armed: OneShotOptions;

  constructor(
    private readonly visit: Visit,
    kept: Armed = nothingArmed,
  ) {
    this.armed = { ...kept, replyTo: undefined };
    if (kept.replyTo) visit.app.aside("answered_fail", this.#answerAgain(kept.replyTo));
  }

  get isArmed(): boolean {
    const { msgTtlSec, viewOnce } = this.armed;
    return viewOnce || msgTtlSec > 0 || this.reply !== undefined;
  }

  /** Warns of an item that can't vanish, although the user expects the next one to. Nothing when they don't. */
  get notApplied(): string | undefined {
    const { msgTtlSec, viewOnce } = this.armed;
    if (viewOnce && msgTtlSec > 0)
      return "View once and the message timer don’t apply to this. They stay on for your next message.";
    if (viewOnce) return "View once doesn’t apply to this. It stays on for your next message.";
    if (msgTtlSec > 0) return "The message timer doesn’t apply to this. It stays on for your next message.";
    return undefined;
  }

  get reply(): ReplyRef | undefined {
    const { replyTo } = this.armed;
    const { app, conversation } = this.visit;
    if (!replyTo || !mayQuote(app, conversation, replyTo)) return undefined;
    return { reply: replyQuoteSnippet(replyTo), rw: replyTo.wireId ?? replyTo.id };
  }

  arm(options: Partial<OneShotOptions>): void {
    this.#set({ ...this.armed, ...options });
    if ("viewOnce" in options) this.visit.draft.card.watch();
  }

  /** Has a text from an earlier visit answer its message again. By now it may have left, or answer something else. */
  async #answerAgain({ id, ts }: Pick<Message, "id" | "ts">): Promise<void> {
    const { app, conversation } = this.visit;
    const stored = await app.messageStore.messageRef(conversation.contact.id, `local:${id}`);
    if (stored?.ts !== ts || this.armed.replyTo || this.visit.draft.isEmpty) return;
    this.arm({ replyTo: app.conversations.asItStands(conversation, stored) ?? stored });
  }

  #set(armed: OneShotOptions): void {
    this.armed = armed;
    // Later, the text there may be that of another visit.
    if (!this.visit.ended.aborted) this.visit.draft.keep();
    this.visit.changed();
  }

  disarm(): void {
    this.arm(nothingArmed);
  }

  /** Returns the options in the form that `sendMessage` takes, and resets them. */
  take() {
    const { armed, reply } = this;
    this.#set(nothingArmed);
    const msgTtlSec = armed.msgTtlSec || undefined;
    return { viewOnce: armed.viewOnce, msgTtlSec, replyToText: reply?.reply, replyToWire: reply?.rw };
  }

  /** Hands them to photos and videos. `send` gives whether none of those has failed, and so does this. */
  async spendOnMedia(
    send: (options: Pick<PictureOptions, "msgTtlSec" | "reply" | "viewOnce">) => Promise<boolean>,
  ): Promise<boolean> {
    const { armed } = this;
    let went = false;
    try {
      const { msgTtlSec, replyToText: text, replyToWire: wire, viewOnce } = this.take();
      went = await send({ msgTtlSec, reply: text === undefined ? undefined : { text, wire }, viewOnce });
      return went;
    } finally {
      if (!went) this.giveBack(armed);
    }
  }

  /** The next try must not go without what the user chose for this one. */
  giveBack({ msgTtlSec, replyTo, viewOnce }: OneShotOptions): void {
    const { armed } = this;
    this.arm({ ...eitherOf(armed, { msgTtlSec, viewOnce }), replyTo: armed.replyTo ?? replyTo });
  }

  /**
   * For an item that can answer a message, but can't vanish: view-once and the timer stay armed. `send` gives nothing when the item
   * didn't go, and the next one is the answer then.
   */
  async spendReply<Sent>(send: (reply: MediaReply | undefined) => Promise<Sent>): Promise<Sent> {
    const { armed, reply } = this;
    let sent: Sent | undefined;
    this.arm({ replyTo: undefined });
    try {
      sent = await send(reply && { text: reply.reply, wire: reply.rw });
      return sent;
    } finally {
      if (!sent) this.arm({ replyTo: this.armed.replyTo ?? armed.replyTo });
    }
  }
}
