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
    ...{ callId, video, incoming, reason, end: app.clock.now() },
    attachments: 0,
    answered: call.connected,
    durationSec: call.duration,
    startedMs: ts,
  });
  app.log("call", "card", { v: video, why: reason });
  return newMessage(app.outgoing.newLocalId("call"), !incoming, text, ts, { mediaKind: "callLog" });
}

/** Writes it into its chat, if that is still there. */
export async function leaveCallCard(app: AppState, { chat, message }: PlacedCard): Promise<void> {
  const { calls, conversations } = app;
  // After a lock, the chats are others.
  const present = conversations.byId(chat.contact.id);
  if (!present) return;
  await conversations.add(present, message);
  app.aside("call_card_fail", calls.attachments.fileCall(present, message));
}

export async function markAnsweredElsewhere(app: AppState, placed: PlacedCard): Promise<void> {
  const { chat } = placed;
  const message = app.conversations.asItStands(chat, placed.message) ?? placed.message;
  const card = callCardOf(message);
  if (!card || message.deleted) return;
  message.text = encodeCallCard({ ...card, reason: "answeredElsewhere" });
  app.changed(message);
  app.changed(chat);
  await app.messageStore.updateMessageBody(chat.contact.id, message.id, message.text);
}
