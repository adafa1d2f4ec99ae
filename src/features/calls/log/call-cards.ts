/*
 * Builds the message that an ended call leaves in its chat, stores it there, and rewrites it when
 * the call turns out to have been taken on another device. The call's facts travel as encoded text
 * in the message body, so a correction decodes that text, replaces the reason and encodes it
 * again.
 */
import type { AppState } from "#core/hall.ts";
import { callCardOf, encodeCallCard } from "#records/calls/call-card.ts";
import type { CallLogEntry, Conversation } from "#records/conversation.ts";
import { type Message, newMessage } from "#records/message.ts";

export interface PlacedCard {
  readonly chat: Conversation;
  readonly message: Message;
}

/** The card of a call that has just ended, dated when it began. */
export function newCallCard(app: AppState, callId: string, call: CallLogEntry): Message {
  const { incoming, reason, ts, video } = call;
  const text = encodeCallCard({
    callId,
    video,
    incoming,
    reason,
    end: app.clock.now(),
    attachments: 0,
    answered: call.connected,
    durationSec: call.duration,
    startedMs: ts,
  });
  app.log("call", "card", { v: video, why: reason });
  return newMessage(app.outgoing.newLocalId("call"), !incoming, text, ts, { mediaKind: "callLog" });
}

/** Writes it into the chat with this id, if that is still there. */
export async function leaveCallCard(app: AppState, chatId: string, message: Message): Promise<void> {
  const { calls, conversations } = app;
  // The chat is looked up by id only now, because a write that a full disk refused is tried again
  // later, when the chat may be gone.
  const chat = conversations.byId(chatId);
  if (!chat) return;
  await conversations.add(chat, message);
  app.aside("call_card_fail", calls.attachments.fileCall(chat, message));
}

export async function markAnsweredElsewhere(app: AppState, placed: PlacedCard): Promise<void> {
  const { chat } = placed;
  const message = app.conversations.asItStands(chat, placed.message) ?? placed.message;
  const card = callCardOf(message);
  // A card that was deleted in the meantime isn't written again.
  if (!card || message.deleted) return;
  message.text = encodeCallCard({ ...card, reason: "answeredElsewhere" });
  app.changed(message);
  app.changed(chat);
  await app.messageStore.updateMessageBody(chat.contact.id, message.id, message.text);
}
