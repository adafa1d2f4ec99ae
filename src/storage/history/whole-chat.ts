import type { Remote } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { isOver, type Message } from "#records/message.ts";
import type { MessageStore } from "../message-store.ts";
import { isDamage } from "./report.ts";

type Store = Pick<Remote<MessageStore>, "loadAllMessages" | "loadReadable" | "rowsOfChat">;

const rowsAtOnce = 100;

/**
 * All messages of a chat in the order of arrival, fetched in portions that fit through the bridge. Those that were just deleted,
 * which can still be undone, are left out, as are those that have had their time, and what lies on a damaged page.
 */
export async function wholeChat(
  store: Store,
  { contact, removed }: Conversation,
  now: number,
): Promise<Message[]> {
  const messages: Message[] = [];
  for await (const portion of portionsOf(store, contact.id))
    for (const message of portion)
      if (!removed.has(message.id) && !isOver(message, now)) messages.push(message);
  return messages;
}

async function* portionsOf(store: Store, chat: string): AsyncGenerator<Message[]> {
  let last: Message | undefined;
  try {
    for (;;) {
      const portion = await store.loadAllMessages(chat, last && { at: last.ts, id: last.id });
      if (portion.length === 0) return;
      yield portion;
      last = portion.at(-1);
    }
  } catch (error) {
    if (!isDamage(error)) throw error;
  }
  const from = last?.ts ?? 0;
  const before = last?.id ?? "";
  const rows = await store.rowsOfChat(chat, from);
  for (let at = 0; at < rows.length; at += rowsAtOnce) {
    const found = await store.loadReadable(rows.slice(at, at + rowsAtOnce));
    yield found.filter(({ id, ts }) => ts > from || id > before);
  }
}
