import type { Database } from "#platform/database.ts";
import { type Conversation, newConversation, type Place } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { loadGroups } from "./group-rows.ts";
import { findMessages } from "./message-rows.ts";

/** The newest messages of a chat, the oldest of them first. */
export interface NewestMessages {
  messages: Message[];
  /** There are no older ones. */
  complete: boolean;
}

const windowSize = 80;

/** Chats are read by the time of arrival, or by the time at which the author sent a message. */
function orderColumn(received: boolean): string {
  return received ? "ts" : "sent_ts";
}

/** Every chat with its last message only, the latest chat first: enough to show the list at once. */
export function loadConversations(db: Database, received: boolean): Conversation[] {
  const groups = loadGroups(db);
  const rows = db.all<{
    id: string;
    nickname: string;
    handle: string;
    online: number;
    account_id: string | null;
    unread: number;
    sort_ts: number;
  }>("SELECT * FROM contacts ORDER BY sort_ts DESC");
  return rows.map(({ id, nickname, handle, online, account_id, unread, sort_ts }) => {
    const contact = { id, nickname, handle, online: online === 1, accountId: account_id ?? undefined };
    const messages = newest(db, id, received, 1);
    const group = id.startsWith("g:") ? groups.get(id.slice(2)) : undefined;
    return newConversation(contact, sort_ts || undefined, messages, {
      unread,
      historyComplete: messages.length === 0,
      group,
    });
  });
}

/** What a chat begins with when it is opened. */
export function loadWindow(db: Database, conversation: string, received: boolean): NewestMessages {
  const messages = newest(db, conversation, received, windowSize + 1);
  const complete = messages.length <= windowSize;
  return { messages: messages.slice(0, windowSize).reverse(), complete };
}

function newest(db: Database, conversation: string, received: boolean, count: number): Message[] {
  const order = `${orderColumn(received)} DESC, id DESC`;
  return findMessages(db, `WHERE contact_id = ? ORDER BY ${order} LIMIT ?`, conversation, count);
}

/** The 80 messages before a place, the oldest first. */
export function loadOlderMessages(
  db: Database,
  conversation: string,
  before: Place,
  received: boolean,
): Message[] {
  const column = orderColumn(received);
  return findMessages(
    db,
    `WHERE contact_id = ? AND (${column}, id) < (?, ?) ORDER BY ${column} DESC, id DESC LIMIT ${windowSize}`,
    ...[conversation, before.at, before.id],
  ).reverse();
}

/** Up to 400 messages from a time on, the oldest first. */
export function loadMessagesFrom(
  db: Database,
  conversation: string,
  at: number,
  received: boolean,
): Message[] {
  const column = orderColumn(received);
  return findMessages(
    db,
    `WHERE contact_id = ? AND ${column} >= ? ORDER BY ${column}, id LIMIT 400`,
    ...[conversation, at],
  );
}

/** A whole chat in the order of arrival, up to 5,000 messages a call: go on after the last one until none come. */
export function loadAllMessages(db: Database, conversation: string, after?: Place): Message[] {
  return findMessages(
    db,
    "WHERE contact_id = ? AND (ts, id) > (?, ?) ORDER BY ts, id LIMIT 5000",
    ...[conversation, after?.at ?? -Infinity, after?.id ?? ""],
  );
}
