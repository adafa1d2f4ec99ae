import type { Database, SqlValue } from "#platform/database.ts";
import { syncKeyFor } from "#records/conversation.ts";
import { accountIdOfContact } from "../contact-rows.ts";
import { deleteGroup } from "../group-rows.ts";
import { orIfDamaged } from "../report.ts";
import { authorOfMessage } from "./authors.ts";
import { dropProofs } from "./proofs.ts";

/** One message of a chat, or several together. */
export function deleteMessage(db: Database, conversation: string, ids: string | string[], now: number): void {
  const one = "contact_id = ? AND id = ?";
  for (const id of [ids].flat()) {
    markDeletions(db, now, one, conversation, id);
    noteInAlbums(db, one, conversation, id);
    erase(db, one, conversation, id);
  }
}

export function idsIn(db: Database, conversation: string): string[] {
  return db.lists("SELECT id FROM messages WHERE contact_id = ?", conversation).map(([id]) => String(id));
}

/** The user has deleted what there still was of these own messages of a chat. Those that had their time don't count. */
export function wereTakenAway(db: Database, conversation: string, wires: readonly string[]): boolean {
  const named = "IN (SELECT value FROM json_each(?))";
  const all = JSON.stringify(wires);
  const one = `SELECT 1 FROM messages WHERE wire_id ${named} AND +contact_id = ? AND mine = 1`;
  if (db.get(one, all, conversation)) return false;
  return db.get(`SELECT 1 FROM sync_tombs WHERE wire ${named} AND author = ''`, all) !== undefined;
}

/** A message that was here and is gone, or one that was taken back before it came: anybody can say that of any. */
export interface Deletion {
  readonly wire: string;
  /** Nothing in older marks. */
  readonly author: string | null;
  readonly ahead: number;
}

export function deletionsAmong(db: Database, wires: readonly string[]): Deletion[] {
  const named = "wire IN (SELECT value FROM json_each(?))";
  const all = JSON.stringify(wires);
  return db.all<Deletion>(
    `SELECT wire, author, ahead FROM sync_tombs WHERE ${named}
      UNION ALL SELECT wire, author, 0 FROM disappeared WHERE ${named}`,
    all,
    all,
  );
}

/** Empties a chat and keeps it. */
export function clearMessages(db: Database, conversation: string, now: number): void {
  const key = syncKeyFor(conversation, accountIdOfContact(db, conversation));
  if (key) db.run("INSERT OR REPLACE INTO sync_cleared (k, at) VALUES (?, ?)", key, now);
  markDeletions(db, now, "contact_id = ?", conversation);
  erase(db, "contact_id = ?", conversation);
}

export function deleteContact(db: Database, conversation: string, now: number): void {
  clearMessages(db, conversation, now);
  db.run("DELETE FROM contacts WHERE id = ?", conversation);
  db.run("DELETE FROM outbox WHERE contact_id = ? AND outlives_chat = 0", conversation);
  if (conversation.startsWith("g:")) deleteGroup(db, conversation.slice(2));
}

/** A chat whose row is gone, while what the families keep for it may still be there. */
export interface GoneChat {
  readonly id: string;
  readonly accountId: string | undefined;
}

/** Before it is deleted, and until `forgetGoneChat`. */
export function noteGoneChat(db: Database, conversation: string): void {
  db.run("INSERT OR REPLACE INTO gone_chats SELECT id, account_id FROM contacts WHERE id = ?", conversation);
}

export function loadGoneChats(db: Database): GoneChat[] {
  const rows = db.all<{ id: string; account_id: string | null }>("SELECT id, account_id FROM gone_chats");
  return rows.map(({ id, account_id }) => ({ id, accountId: account_id ?? undefined }));
}

export function forgetGoneChat(db: Database, conversation: string): void {
  db.run("DELETE FROM gone_chats WHERE id = ?", conversation);
}

/** The first ones of those that have had their time by then. More at once would keep others waiting. */
const firstExpired = `SELECT rowid FROM messages WHERE expires_at > 0 AND expires_at <= ?
  ORDER BY expires_at, rowid LIMIT 200`;
export const expired = `rowid IN (${firstExpired})`;

export interface Expired {
  conversation: string;
  id: string;
  mediaPath: string | null;
}

/** The messages that the next `purgeExpiredMessages` takes away, so that their files can go first. */
export function loadExpiredMessages(db: Database, now: number): Expired[] {
  return db.all<Expired>(
    `SELECT contact_id AS conversation, id, media_path AS mediaPath FROM messages WHERE ${expired}`,
    now,
  );
}

/** Of so many it is remembered that they were here: their sender may not know, and send them again. */
const mostDisappeared = 1000;

/** Some of them: go on until `loadExpiredMessages` gives none. Gives how many unread messages each chat has lost by that. */
export function purgeExpiredMessages(db: Database, now: number): ReadonlyMap<string, number> {
  const unread = expiredUnread(db, now);
  db.run(
    `INSERT INTO disappeared (wire, author) SELECT wire_id, ${authorOfMessage} FROM messages
      WHERE ${expired} AND wire_id <> ''`,
    now,
  );
  db.run("DELETE FROM disappeared WHERE seq <= (SELECT MAX(seq) FROM disappeared) - ?", mostDisappeared);
  noteInAlbums(db, expired, now);
  erase(db, expired, now);
  return unread;
}

/** A chat's count stands for the last messages that came there. */
function expiredUnread(db: Database, now: number): ReadonlyMap<string, number> {
  const chats = db.all<{ id: string; unread: number }>(
    `SELECT id, unread FROM contacts
      WHERE unread > 0 AND id IN (SELECT contact_id FROM messages WHERE ${expired})`,
    now,
  );
  const countIn = ({ id, unread }: { id: string; unread: number }) =>
    // Another message that can't be read keeps none from disappearing.
    orIfDamaged(() =>
      db.get<{ n: number }>(
        `SELECT COUNT(*) AS n FROM (SELECT rowid AS unread FROM messages
          WHERE contact_id = ? AND mine = 0 AND system = 0 AND deleted = 0 ORDER BY ts DESC LIMIT ?)
          WHERE unread IN (${firstExpired})`,
        id,
        unread,
        now,
      ),
    )?.n ?? 0;
  return new Map(chats.map((chat) => [chat.id, countIn(chat)]));
}

/**
 * Leaves deletion marks, by which a resent message is recognised here and on the account's other devices. Wire ids
 * can be guessed, so each mark names its author: an account id, or the empty text for the user.
 */
function markDeletions(db: Database, now: number, which: string, ...values: SqlValue[]): void {
  db.run(
    `INSERT OR REPLACE INTO sync_tombs (wire, at, author) SELECT wire_id, ?, ${authorOfMessage} FROM messages
      WHERE ${which} AND wire_id <> ''`,
    now,
    ...values,
  );
}

/** So many of an author's messages are remembered that were taken back before they came: anybody can name any. */
const mostAhead = 1000;

/** Notes that an author has taken a message back that is gone here, or hasn't come yet. */
export function noteTakenBack(db: Database, wire: string, author: string, now: number): void {
  db.run(
    `INSERT INTO sync_tombs (wire, at, author, ahead, taken_back) VALUES (?, ?, ?, 1, 1)
      ON CONFLICT (wire, author) DO UPDATE SET taken_back = 1`,
    wire,
    now,
    author,
  );
  db.run(
    `DELETE FROM sync_tombs WHERE author = ? AND ahead = 1 AND rowid <= (SELECT rowid FROM sync_tombs
      WHERE author = ? AND ahead = 1 ORDER BY rowid DESC LIMIT 1 OFFSET ?)`,
    author,
    author,
    mostAhead,
  );
}

/** Messages that an import has brought, although their authors had taken them back before. */
export function broughtAgain(db: Database): { chat: string; wire: string; author: string }[] {
  // The order of this join keeps the engine from reading the whole history.
  return db.all(
    `SELECT contact_id AS chat, wire, author FROM sync_tombs CROSS JOIN messages ON wire_id = wire
      WHERE taken_back = 1 AND author = ${authorOfMessage}`,
  );
}

/** What is left of an album knows which of its items won't come any more. */
function noteInAlbums(db: Database, which: string, ...values: SqlValue[]): void {
  const items = db.all<{ chat: string; album: string; gone: number; mine: number; sender: string | null }>(
    `SELECT contact_id AS chat, album_id AS album, COALESCE(album_gone, 0) | (1 << album_idx) AS gone, mine,
      sender_id AS sender FROM messages
      WHERE ${which} AND album_id IS NOT NULL AND album_idx IS NOT NULL`,
    ...values,
  );
  for (const { album, chat, gone, mine, sender } of items)
    db.run(
      `UPDATE messages SET album_gone = COALESCE(album_gone, 0) | ?
        WHERE album_id = ? AND contact_id = ? AND mine = ? AND sender_id IS ?`,
      gone,
      album,
      chat,
      mine,
      sender,
    );
}

function erase(db: Database, which: string, ...values: SqlValue[]): void {
  dropProofs(db, which, ...values);
  db.run(`DELETE FROM messages WHERE ${which}`, ...values);
}

/** Calls, stories and the marks of deletions stay. */
export function clearAll(db: Database): void {
  const queues = ["outbox", "letters", "placed_letters", "early_arrivals"];
  const groups = ["groups", "group_members", "group_courses"];
  for (const table of ["messages", "franks", "contacts", "sessions", ...groups, ...queues]) {
    db.run(`DELETE FROM ${table}`);
  }
}
