import type { Remote } from "#platform/platform.ts";
import type { Message } from "#records/message.ts";
import type { MessageStore } from "../message-store.ts";

/** All messages of a chat in the order of arrival, fetched in portions that fit through the bridge. */
export async function wholeChat(
  store: Pick<Remote<MessageStore>, "loadAllMessages">,
  conversation: string,
): Promise<Message[]> {
  const messages: Message[] = [];
  for (;;) {
    const last = messages.at(-1);
    const portion = await store.loadAllMessages(conversation, last && { at: last.ts, id: last.id });
    if (portion.length === 0) return messages;
    for (const message of portion) messages.push(message);
  }
}
