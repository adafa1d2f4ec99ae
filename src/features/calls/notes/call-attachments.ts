import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { preview } from "#features/messaging/kinds/message-kinds.ts";
import type { CallAttachment } from "#records/calls/call-attachment.ts";
import { callCardOf, encodeCallCard } from "#records/calls/call-card.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import type { MessagePlace } from "#storage/history/messages/watched.ts";

/** A call's card is looked for among so many messages. */
const mostSearched = 400;

/** The photos, videos, voice notes and files that were sent while a call ran, by the call's id. */
export class CallAttachments extends Family {
  readonly #turns = new Serial();

  get all(): ReadonlyMap<string, readonly CallAttachment[]> {
    return this.app.rows.callAttachments.all;
  }

  override load(): void {
    this.app.watchedMessages.follow((gone) => this.#dropNames(gone));
  }

  override storeOpened(): void {
    const named = [...this.all.values()].flat().filter(({ name }) => name !== undefined);
    this.app.aside("call_attachment_fail", this.#watch(named));
  }

  /** Files what was sent during the call of this card, which has just been written. Much of it may not be loaded. */
  fileCall(chat: Conversation, card: Message): Promise<void> {
    return this.#turns.run(async () => {
      const during = callTimes(card);
      if (!during) return;
      const { messageStore } = this.app;
      const sent = await messageStore.mediaSentBetween(chat.contact.id, during.from, during.to);
      await this.#file(chat, card, sent);
    });
  }

  /** Files a message that was sent during a call, and placed when the call had its card already. */
  fileLate(chat: Conversation, message: Message): Promise<void> {
    return this.#turns.run(async () => {
      const sent = message.sentAt ?? message.ts;
      const cards = await this.app.messageStore.callCardsAmong(chat.contact.id, mostSearched);
      const card = cards.find((one) => {
        const during = callTimes(one);
        return during !== undefined && sent >= during.from && sent <= during.to;
      });
      if (card) await this.#file(chat, card, [message]);
    });
  }

  async #file(chat: Conversation, cardMessage: Message, messages: readonly Message[]): Promise<void> {
    const { chatHistory, conversations, log, messageStore, rows } = this.app;
    const callId = callCardOf(cardMessage)?.callId;
    if (callId === undefined) return;
    const filed = this.all.get(callId) ?? [];
    const fresh = messages
      .filter(
        ({ deleted, id }) => !deleted && !filed.some((one) => one.id === id && one.convo === chat.contact.id),
      )
      .map((message) => attachmentOf(chat, message));
    if (fresh.length === 0) return;
    rows.callAttachments.set(callId, [...filed, ...fresh]);
    await rows.saved();
    await this.#watch(fresh);
    // The card may still be on its way into memory as it was.
    await chatHistory.loadWindow(chat);
    const shown = conversations.asItStands(chat, cardMessage) ?? cardMessage;
    const card = callCardOf(shown);
    if (!card || shown.deleted) return;
    const attachments = filed.length + fresh.length;
    shown.text = encodeCallCard({ ...card, attachments });
    this.app.changed(shown);
    this.app.changed(chat);
    await messageStore.updateMessageBody(chat.contact.id, shown.id, shown.text);
    log("call", "card_files", { att: attachments });
  }

  async #watch(attachments: readonly CallAttachment[]): Promise<void> {
    await this.app.watchedMessages.watch(attachments.map(({ convo, id }) => [convo, id]));
  }

  /** What a message was called goes with it. That something was sent stays, as the call itself does. */
  async #dropNames(gone: readonly MessagePlace[]): Promise<void> {
    const { rows } = this.app;
    const isGone = ({ convo, id }: CallAttachment) =>
      gone.some(([chat, one]) => chat === convo && one === id);
    for (const [call, attachments] of this.all)
      if (attachments.some(isGone))
        rows.callAttachments.set(
          call,
          attachments.map((one) => (isGone(one) ? { ...one, name: undefined } : one)),
        );
    this.app.changed();
    await rows.saved();
  }
}

/**
 * With a margin on both sides, since clocks differ. The card has its times by the clock here, while messages are dated by the
 * relay's: the card's own message tells how far these were apart.
 */
function callTimes(cardMessage: Message): { from: number; to: number } | undefined {
  const { sentAt, ts } = cardMessage;
  const { end, startedMs } = callCardOf(cardMessage) ?? { end: 0, startedMs: 0 };
  const apart = (sentAt ?? ts) - ts;
  return end > 0 ? { from: startedMs + apart - 5000, to: end + apart + 10_000 } : undefined;
}

function attachmentOf({ contact }: Conversation, message: Message): CallAttachment {
  const { id, mediaKind, mediaName, mine, sentAt, ts, viewOnce, wireId } = message;
  return {
    id,
    mine,
    kind: mediaKind,
    wire: wireId,
    convo: contact.id,
    name: viewOnce ? undefined : withoutBidi(mediaName) || preview(message),
    ts: sentAt ?? ts,
  };
}
