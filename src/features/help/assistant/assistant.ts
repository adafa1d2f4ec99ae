/*
 * Answers questions in the official chat on the device: a question starts two timers, one for the
 * typing sign and one for the answer, and answers then pass one at a time through a queue. Each is
 * matched to a topic, worded by the overlay, given a link card if one may be fetched, and placed
 * once the disk has room. The question's status is the only record of what is still open: it turns
 * to "read" after the answer is stored, and whatever isn't "read" is taken up again when the store
 * opens.
 */
import { webHostOf, webOriginOf, websiteOf } from "#build";
import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { ownName } from "#features/people/contacts/official-account.ts";
import type { Timer } from "#platform/clock.ts";
import type { LinkPreview } from "#records/cards/link-preview.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import { isOver, type Message, newMessage, setStatus } from "#records/message.ts";
import { topicOf } from "./guide.ts";

/**
 * Both delays count from the question, so typing shows for at least 1800 - 650 = 1150, and longer
 * while a card is fetched.
 */
const typesAfter = 650;
const answersAfter = 1800;
const cardPatience = 4000;

/** Answers what the user asks in the official chat, from a guide that is part of the program. No question leaves the device. */
export class Assistant extends Family {
  /**
   * Timers that haven't fired yet, kept so that closing the store can stop them.
   */
  readonly #timers = new Set<Timer>();
  /** An answer may wait for its link card, and the next must not pass it. */
  readonly #answers = new Serial();
  /**
   * Running totals for the log, held in memory only, so they start from zero with the program.
   */
  #answered = 0;
  #missed = 0;

  /** Answers what was left: a lock or the end of the program may have come between a question and its answer. */
  override storeOpened(): void {
    this.app.aside("assistant_fail", this.#answerLeft());
  }

  async #answerLeft(): Promise<void> {
    const { chatHistory, connection, conversations, program } = this.app;
    const chat = conversations.byAccount(program.build.official.accountId);
    if (!chat) return;
    // Only loaded messages are looked through below, so this has to come first.
    await chatHistory.loadWindow(chat);
    // Received messages may pass this filter, but `asks` turns them away in `assistantReply`.
    const open = chat.messages.filter((one) => one.status !== "read" && !isOver(one, connection.sharedNow));
    for (const question of open) this.assistantReply(chat, question);
  }

  override storeClosed(): void {
    // A question whose timer is stopped keeps its status, so the next `storeOpened` finds it.
    for (const timer of this.#timers) timer.stop();
    this.#timers.clear();
  }

  /** Whether this is answered. Until it is, it counts as delivered; then as read, and is never answered again. */
  asks({ deleted, mediaKind, mine }: Message): boolean {
    return mine && mediaKind === "none" && !deleted;
  }

  assistantReply(conversation: Conversation, question: Message): void {
    if (!this.asks(question)) return;
    this.#after(typesAfter, () => this.app.typing.showTyping(conversation, true));
    this.#after(answersAfter, () => this.#answers.run(() => this.#finishAssistant(conversation, question)));
  }

  #after(delay: number, work: () => void | Promise<void>): void {
    const timer = this.app.clock.after(delay, () => {
      this.#timers.delete(timer);
      return work();
    });
    this.#timers.add(timer);
  }

  async #finishAssistant(conversation: Conversation, question: Message): Promise<void> {
    const { help, log, typing } = this.app;
    const { topics } = await import("./answers/topics.ts");
    const topic = topicOf(question.text, topics);
    const text = ownName(topic ? help.overlay.answerOf(topic) : this.#fallback);
    const linkPreview = await this.#assistantCard(text);
    typing.showTyping(conversation, false);
    // A function, because it may have to run again after a wait: the expiry, the unread count and
    // the check that the question still exists must be worked out afresh each time.
    const place = () => this.#place(conversation, question, text, linkPreview);
    // An answer that wasn't placed is neither counted nor logged.
    if (!(await whenThereIsRoom(this.app, place))) return;

    if (topic) this.#answered++;
    else this.#missed++;
    const counts = { answered: this.#answered, missed: this.#missed };
    // The log gets the topic's id, never the words of the question.
    log("assistant", "answer", { hit: topic?.id ?? "fallback", ...counts, corpus_v: help.overlay.version });
  }

  /** False when the question is gone. */
  async #place(
    conversation: Conversation,
    question: Message,
    text: string,
    linkPreview: LinkPreview | undefined,
  ): Promise<boolean> {
    const { clock, connection, conversations, disappearing, navigation, notices, outgoing } = this.app;
    if (!conversations.has(conversation) || isGone(conversation, question)) return false;
    // A chat that is open on the screen gains no unread message.
    const news = navigation.openChatId === conversation.contact.id ? 0 : 1;
    // Raised before the write, because the new count is handed over together with the answer.
    conversation.unread += news;
    const answer = newMessage(outgoing.newLocalId("oa"), false, text, clock.now(), {
      status: "read",
      expiresAt: outgoing.expiryFrom(disappearing.timerFor(conversation.contact.id)),
      linkPreview,
    });
    const more = { unread: conversation.unread, answers: question.id };
    await conversations.add(conversation, answer, more).catch((error) => {
      // The count may have been cleared during the write: 0 raised to 1, then set to 0, would end
      // at -1 without the limit. The error goes on to the caller, which has to learn that the
      // write failed.
      conversation.unread = Math.max(0, conversation.unread - news);
      throw error;
    });
    notices.speak(conversation, text);
    // The question may have changed or gone during the write, so it is looked up again before it
    // is marked.
    const answered = conversations.asItStands(conversation, question);
    if (answered) {
      setStatus(answered, "read", connection.sharedNow);
      this.app.changed(answered);
    }
    return true;
  }

  get #fallback(): string {
    const { build } = this.app.program;
    // A build without a website gets the fallback without this sentence.
    const guide = websiteOf(build) ? `The full user guide is at ${webOriginOf(build)}/userguide.html. ` : "";
    return `That one isn’t in my on-device knowledge. Try other words, or ask “what can I ask”. ${guide}To reach a person, open Settings → About Velmura → Contact support.`;
  }

  /** Only for Velmura's own pages: a reworded answer must not have this device visit any other. */
  async #assistantCard(text: string): Promise<LinkPreview | undefined> {
    const { clock, log, program, quiet, settings } = this.app;
    if (!settings.linkPreviews || quiet.decoyActive) return undefined;
    const own = `https://${webHostOf(program.build)}/`;
    // The added slash lets the bare host through, while a longer host name that merely begins with
    // it doesn't match.
    const url = program.links.allUrls(text).find((one) => `${one}/`.startsWith(own));
    if (!url) return undefined;
    // A fetch that fails or takes longer than 4000 gives no card, and the answer goes out without
    // one.
    const card = await clock
      .within(cardPatience, () => program.linkPreviewFetcher.fetch(url))
      .catch(() => undefined);
    log("ui", "link_card", { ok: card !== undefined });
    return card;
  }
}
