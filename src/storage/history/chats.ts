import { orNone } from "#core/or-none.ts";
import type { Database } from "#platform/database.ts";
import { type Conversation, newConversation, type Place } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { loadGroups } from "./group-rows.ts";
import { findMessages, findPage, messagesOf, type Page } from "./messages/message-rows.ts";
import { orIfDamaged } from "./report.ts";

/** Messages of a chat, the oldest first: 80, or fewer when they are heavy. */
export interface ChatPage {
  messages: Message[];
  /** The older items of albums that begin before the page. */
  albumsBefore: Message[];
  /** There are no older ones. */
  complete: boolean;
}

const pageSize = { most: 80 };

/** So many characters of each text of a chat's last message come with the list. */
const longestListed = 500;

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
    const group = id.startsWith("g:") ? groups.get(id.slice(2)) : undefined;
    return newConversation(contact, sort_ts || undefined, [], { unread, group, ...lastOf(db, id, received) });
  });
}

function lastOf(db: Database, conversation: string, received: boolean): Partial<Conversation> {
  // One chat that can't be read doesn't hide the others. Its failure is told when its messages are asked for.
  const found = orNone(() =>
    findMessages(db, `WHERE contact_id = ? ${newestFirst(received)} LIMIT 1`, conversation),
  );
  const last = found?.[0];
  if (!last) return { historyComplete: found !== undefined };
  const cut = Object.entries(last).flatMap(([field, value]) =>
    typeof value === "string" && value.length > longestListed ? [[field, value.slice(0, longestListed)]] : [],
  );
  if (cut.length === 0 && !last.linkPreview) return { historyComplete: false, messages: [last] };
  return { historyComplete: false, glimpse: { ...last, ...Object.fromEntries(cut), linkPreview: undefined } };
}

/** What a chat begins with when it is opened. */
export function loadWindow(db: Database, conversation: string, received: boolean): ChatPage {
  const latest = findPage(db, pageSize, `WHERE contact_id = ? ${newestFirst(received)}`, conversation);
  return oldestFirst(db, conversation, latest);
}

/** The page before a place. */
export function loadOlderMessages(
  db: Database,
  conversation: string,
  before: Place,
  received: boolean,
  most = pageSize.most,
): ChatPage {
  const older = `WHERE contact_id = ? AND (${orderColumn(received)}, id) < (?, ?) ${newestFirst(received)}`;
  return oldestFirst(db, conversation, findPage(db, { most }, older, conversation, before.at, before.id));
}

function newestFirst(received: boolean): string {
  return `ORDER BY ${orderColumn(received)} DESC, id DESC`;
}

function oldestFirst(db: Database, conversation: string, page: Page): ChatPage {
  const messages = messagesOf(page).reverse();
  const albums = [...new Set(messages.flatMap(({ albumId }) => albumId ?? []))];
  const others = `INDEXED BY idx_messages_album WHERE album_id IN (SELECT value FROM json_each(?)) AND contact_id = ?
    AND id NOT IN (SELECT value FROM json_each(?))`;
  const ids = JSON.stringify(messages.map(({ id }) => id));
  const albumsBefore =
    page.complete || albums.length === 0
      ? []
      : messagesOf(findPage(db, pageSize, others, JSON.stringify(albums), conversation, ids));
  return { messages, albumsBefore, complete: page.complete };
}

/** Up to 400 messages from a time on, the oldest first. */
export function loadMessagesFrom(
  db: Database,
  conversation: string,
  at: number,
  received: boolean,
): Message[] {
  const column = orderColumn(received);
  const later = `WHERE contact_id = ? AND ${column} >= ? ORDER BY ${column}, id`;
  return messagesOf(findPage(db, { most: 400 }, later, conversation, at));
}

/** A whole chat in the order of arrival, up to 5,000 messages a call: go on after the last one until none come. */
export function loadAllMessages(db: Database, conversation: string, after?: Place): Message[] {
  const later = "WHERE contact_id = ? AND (ts, id) > (?, ?) ORDER BY ts, id";
  return messagesOf(
    findPage(db, { most: 5000 }, later, conversation, after?.at ?? -Infinity, after?.id ?? ""),
  );
}

/** Where the messages of a chat lie from this time on. It reads the index alone, and so succeeds when some of them are damaged. */
export function rowsOfChat(db: Database, conversation: string, from: number): number[] {
  const sql = "SELECT rowid FROM messages WHERE contact_id = ? AND ts >= ? ORDER BY ts";
  return db.lists(sql, conversation, from).map(([row]) => Number(row));
}

/** What can be read of these, in the order of arrival. `miss` is called for each that can't. */
export function loadReadable(db: Database, rows: readonly number[], miss?: () => void): Message[] {
  const these = "WHERE rowid IN (SELECT value FROM json_each(?)) ORDER BY ts, id";
  const all = orIfDamaged(() => findMessages(db, these, JSON.stringify(rows)));
  if (all) return all;
  if (rows.length > 1) {
    const half = rows.length >> 1;
    return [...loadReadable(db, rows.slice(0, half), miss), ...loadReadable(db, rows.slice(half), miss)];
  }
  miss?.();
  return [];
}

/** In the order of arrival. */
export function loadMessagesById(db: Database, conversation: string, ids: readonly string[]): Message[] {
  // With the ids alone, the whole chat is read, and a damaged page fails all.
  const these = "WHERE (contact_id, id) IN (SELECT ?, value FROM json_each(?)) ORDER BY ts, id";
  return findMessages(db, these, conversation, JSON.stringify(ids));
}
