import type { AppState } from "#core/hall.ts";
import { callCardOf, encodeCallCard } from "#records/call-card.ts";
import type { CallLogEntry, Conversation } from "#records/conversation.ts";
import { type MediaKind, type Message, newMessage } from "#records/message.ts";

export interface PlacedCard {
  readonly chat: Conversation;
  readonly message: Message;
}

const attachable: ReadonlySet<MediaKind> = new Set(["image", "video", "file", "voice"]);

/** Writes the card of a call that has just ended into its chat, at the time when the call began. */
export function leaveCallCard(
  app: AppState,
  chat: Conversation,
  callId: string,
  call: CallLogEntry,
): PlacedCard {
  const { incoming, reason, ts, video } = call;
  const end = app.clock.now();
  const attachments = chat.messages.filter((message) => wasSentDuring(message, ts, end)).length;
  const text = encodeCallCard({
    ...{ callId, video, incoming, reason, attachments, end },
    answered: call.connected,
    durationSec: call.duration,
    startedMs: ts,
  });
  const message = newMessage(app.outgoing.newLocalId("call"), !incoming, text, ts, { mediaKind: "callLog" });
  app.aside("call_card_fail", app.conversations.add(chat, message));
  app.log("call", "card", { v: video, why: reason, att: attachments });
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

/** With a margin on both sides, since the two clocks differ. */
function wasSentDuring(
  { deleted, mediaKind, sentAt, system, ts }: Message,
  start: number,
  end: number,
): boolean {
  const sent = sentAt ?? ts;
  return !deleted && !system && attachable.has(mediaKind) && sent >= start - 5000 && sent <= end + 10_000;
}
