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
  const [answered, deletions] = await Promise.all([
    // A quote isn't lost with a damaged page.
    messageStore.messagesNamed(conversation.contact.id, [wire]).catch(() => []),
    messageStore.deletionsAmong([wire]).catch(() => []),
  ]);
  const isGone =
    answered.some((one) => !mayQuote(app, conversation, one)) || deletions.some(({ ahead }) => !ahead);
  return isGone ? { ...message, replyToText: undefined, replyToWire: undefined } : message;
}
