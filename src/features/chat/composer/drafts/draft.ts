import { notKept, tooLong } from "#features/messaging/sending/unsent-texts.ts";
import { fitsEnvelope } from "#features/messaging/sending/wire-body.ts";
import { logError } from "#platform/log-error.ts";
import type { Message } from "#records/message.ts";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import type { Visit } from "../../visit.ts";
import { Mentions } from "../mentions.ts";
import { OneShot } from "../one-shot.ts";
import { TypingSignal } from "../typing-signal.ts";
import { DraftCard } from "./draft-card.ts";
import { eitherOf, joined, type TakenBack } from "./drafts.ts";

/** How long a sent text waits for its link card. Meanwhile it shows in the chat, and the field is free. */
const patience = 6000;

/** The next message: its text, and its options, such as a reply or a timer. */
export class Draft {
  text: string;
  /** The cursor, or what is selected. */
  #from: number;
  #to: number;
  /** Incremented to ask the view to focus the field. */
  focusAsked = 0;
  readonly oneShot: OneShot;
  readonly card: DraftCard;
  readonly mentions: Mentions;
  readonly #typing: TypingSignal;

  constructor(private readonly visit: Visit) {
    const { conversation, drafts, ended } = visit;
    const kept = drafts?.get(conversation.contact.id);
    this.text = kept?.text ?? "";
    drafts?.showIn(this, conversation.contact.id, ended);
    this.#from = this.text.length;
    this.#to = this.#from;
    this.oneShot = new OneShot(visit, kept?.armed);
    this.card = new DraftCard(visit, kept?.cardless);
    this.mentions = new Mentions(visit);
    this.#typing = new TypingSignal(visit);
  }

  get isEmpty(): boolean {
    return !/\S/.test(this.text);
  }

  /** Where the cursor stands; nowhere while a range is selected. */
  get caret(): number | undefined {
    return this.#from === this.#to ? this.#from : undefined;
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
    if (text === this.text && from === this.#from && to === this.#to) return;
    this.text = text;
    this.#from = from;
    this.#to = to;
    this.keep();
    if (this.isEmpty) this.#typing.stop();
    else this.#typing.goOn();
    this.card.watch();
    this.mentions.scan();
    this.visit.changed();
  }

  /** Writes it at the cursor, or over what is selected, and the user writes on. */
  insert(piece: string): void {
    const before = this.text.slice(0, this.#from) + piece;
    this.type(before + this.text.slice(this.#to), before.length);
    this.focus();
  }

  /** Keeps what is in the field for the next visit. */
  keep(): void {
    const { conversation, drafts } = this.visit;
    if (this.isEmpty) return void drafts?.delete(conversation.contact.id);
    const armed = eitherOf(this.oneShot.armed);
    drafts?.set(conversation.contact.id, { text: this.text, armed, cardless: this.card.dismissedUrl });
  }

  /**
   * Sends what is in the field. Unless the user is asked first, the message is written before anything waits, so neither leaving the chat
   * nor typing on can come between. Done once it is on the disk, or back in the field.
   */
  async send(): Promise<void> {
    if (this.isEmpty) return;
    const { app, conversation, here, list } = this.visit;
    const { card, oneShot, text } = this;
    if (!fitsEnvelope(text)) return app.snacks.showVelmuraSnack(tooLong, { kind: "error" });
    if (here && app.safety.texts.asksFirst(text)) {
      const sends = await thinkTwice(here, text);
      if (!sends || this.visit.isOver || text !== this.text) return this.focus();
    }
    app.connection.noteUsed();
    const url = card.wantedUrl;
    const linkPreview = url === card.shown?.url ? card.shown?.preview : undefined;
    const unsent = { text, armed: oneShot.armed, cardless: card.dismissedUrl };
    card.sent(oneShot.isArmed || url !== undefined);
    const options = { ...oneShot.take(), perms: "armed" as const };
    this.type("");
    const kept =
      !url || linkPreview
        ? app.outgoing.sendMessage(conversation, text, { ...options, linkPreview })
        : app.linkCards.sendMessageWithCard(conversation, text, options, patience);
    list.scrollToBottom();
    this.focus();
    try {
      await kept;
    } catch (error) {
      if (app.ended.aborted) return;
      logError(app.log, "send_fail", error);
      this.#bringBack(unsent);
      app.snacks.showVelmuraSnack(notKept, { kind: "error" });
    }
  }

  /**
   * Sends what this caption is for. `send` tells `went` what has become of each item, which is nothing for one that was refused. Where none
   * has gone, as with a full disk, the words are back in the field: nobody should have to write them again.
   */
  async sendWith<Result>(
    caption: string,
    send: (went: (sent: unknown) => void) => Promise<Result>,
  ): Promise<Result> {
    let hasGone = false;
    try {
      return await send((sent) => {
        hasGone ||= sent !== undefined;
      });
    } finally {
      const { app, conversation } = this.visit;
      const isWanted = caption !== "" && app.conversations.byId(conversation.contact.id) !== undefined;
      if (!hasGone && isWanted) this.#bringBack({ text: caption });
    }
  }

  /** The user may have left the chat since. */
  #bringBack(unsent: TakenBack): void {
    const { conversation, drafts } = this.visit;
    if (drafts) drafts.takeBack(conversation.contact.id, unsent);
    else this.takeBack(unsent);
  }

  /** Takes back a text that wasn't sent. */
  takeBack({ text, armed, cardless }: TakenBack): void {
    if (armed) this.oneShot.giveBack(armed);
    this.card.dismissedUrl = cardless ?? this.card.dismissedUrl;
    this.type(joined(text, this.text));
  }
}
