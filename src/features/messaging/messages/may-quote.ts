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
