import type { AppState } from "#core/hall.ts";
import { callCardOf, encodeCallCard } from "#records/calls/call-card.ts";
import type { CallLogEntry, Conversation } from "#records/conversation.ts";
import { type Message, newMessage } from "#records/message.ts";

export interface PlacedCard {
  readonly chat: Conversation;
  readonly message: Message;
}

/** Writes the card of a call that has just ended into its chat, at the time when the call began. */
export function leaveCallCard(
  app: AppState,
  chat: Conversation,
  callId: string,
  call: CallLogEntry,
): PlacedCard {
  const { incoming, reason, ts, video } = call;
  const end = app.clock.now();
  const text = encodeCallCard({
    ...{ callId, video, incoming, reason, end },
    attachments: 0,
    answered: call.connected,
    durationSec: call.duration,
    startedMs: ts,
  });
  const message = newMessage(app.outgoing.newLocalId("call"), !incoming, text, ts, { mediaKind: "callLog" });
  const keep = async () => {
    await app.conversations.add(chat, message);
    await app.calls.attachments.fileCall(chat, message);
  };
  app.aside("call_card_fail", keep());
  app.log("call", "card", { v: video, why: reason });
  return { chat, message };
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
