import type { Message } from "#records/message.ts";
import type { Visit } from "../visit.ts";
import { DraftCard } from "./draft-card.ts";
import { Mentions } from "./mentions.ts";
import { OneShot } from "./one-shot.ts";
import { TypingSignal } from "./typing-signal.ts";

/** How long a sent text waits for its link card. Meanwhile it shows in the chat, and the field is free. */
const patience = 6000;

/** The next message: its text, and its options, such as a reply or a timer. */
export class Draft {
  text: string;
  /** Where the cursor stands; nowhere while a range is selected. */
  caret: number | undefined;
  /** Incremented to ask the view to focus the field. */
  focusAsked = 0;
  readonly oneShot: OneShot;
  readonly card: DraftCard;
  readonly mentions: Mentions;
  readonly #typing: TypingSignal;

  constructor(private readonly visit: Visit) {
    this.text = visit.drafts?.get(visit.conversation.contact.id) ?? "";
    this.caret = this.text.length;
    this.oneShot = new OneShot(visit);
    this.card = new DraftCard(visit);
    this.mentions = new Mentions(visit);
    this.#typing = new TypingSignal(visit);
  }

  get isEmpty(): boolean {
    return !/\S/.test(this.text);
  }

  /** The next message answers this one, and the cursor goes into the field. */
  armReply(message: Message): void {
    this.oneShot.arm({ replyTo: message });
    this.focus();
  }

  focus(): void {
    this.focusAsked++;
    this.visit.changed();
  }

  /** What the field holds now, and what is selected in it. */
  type(text: string, from = text.length, to = from): void {
    const { conversation, drafts } = this.visit;
    const caret = from === to ? from : undefined;
    if (text === this.text && caret === this.caret) return;
    this.text = text;
    this.caret = caret;
    if (this.isEmpty) {
      drafts?.delete(conversation.contact.id);
      this.#typing.stop();
    } else {
      drafts?.set(conversation.contact.id, text);
      this.#typing.goOn();
    }
    this.card.watch();
    this.mentions.scan();
    this.visit.changed();
  }

  /** Nothing here waits, so neither leaving the chat nor typing on can come between the press and the message. */
  send(): void {
    if (this.isEmpty) return;
    const { app, conversation, list } = this.visit;
    const { card, oneShot, text } = this;
    const url = card.wantedUrl;
    const linkPreview = url === card.shown?.url ? card.shown?.preview : undefined;
    card.sent(oneShot.isArmed || url !== undefined);
    const options = oneShot.take();
    this.type("");
    if (!url || linkPreview) app.outgoing.sendMessage(conversation, text, { ...options, linkPreview });
    else app.aside("send_fail", app.linkCards.sendMessageWithCard(conversation, text, options, patience));
    list.scrollToBottom();
    this.focus();
  }
}
