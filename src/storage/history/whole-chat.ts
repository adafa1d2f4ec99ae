import type { Remote } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { isOver, type Message } from "#records/message.ts";
import type { MessageStore } from "../message-store.ts";

/**
 * All messages of a chat in the order of arrival, fetched in portions that fit through the bridge. Those that were just deleted,
 * which can still be undone, are left out, as are those that have had their time.
 */
export async function wholeChat(
  store: Pick<Remote<MessageStore>, "loadAllMessages">,
  { contact, removed }: Conversation,
  now: number,
): Promise<Message[]> {
  const messages: Message[] = [];
  let last: Message | undefined;
  for (;;) {
    const portion = await store.loadAllMessages(contact.id, last && { at: last.ts, id: last.id });
    if (portion.length === 0) return messages;
    for (const message of portion)
      if (!removed.has(message.id) && !isOver(message, now)) messages.push(message);
    last = portion.at(-1);
  }
}
