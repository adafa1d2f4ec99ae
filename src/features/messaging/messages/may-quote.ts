import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import { isOver, type Message } from "#records/message.ts";

/** Whether an answer may repeat a message: not once it is deleted or over, or once the user has taken it back from the others. */
export function mayQuote(
  { connection, gate }: AppState,
  { contact }: Conversation,
  message: Message,
): boolean {
  return gate.mayLeave(contact.id, message) && !isOver(message, connection.sharedNow);
}

/** A message as it leaves: an answer may have waited for so long that it mustn't repeat any more what it answers. */
export async function withQuoteAsItStands(
  app: AppState,
  conversation: Conversation,
  message: Message,
): Promise<Message> {
  const { replyToWire: wire } = message;
  if (wire === undefined) return message;
  const { messageStore } = app;
  // A quote isn't lost with a damaged page.
  const answered = await messageStore.messagesNamed(conversation.contact.id, [wire]).catch(() => []);
  // What a backup has brought back keeps the mark of its deletion.
  const deletions = answered.length === 0 ? await messageStore.deletionsAmong([wire]).catch(() => []) : [];
  const isGone =
    answered.some((one) => !mayQuote(app, conversation, one)) || deletions.some(({ ahead }) => !ahead);
  return isGone ? { ...message, replyToText: undefined, replyToWire: undefined } : message;
}
