import type { Database, SqlValue } from "#platform/database.ts";
import { byUser, type MediaKind, type Message, mediaKinds } from "#records/message.ts";
import { listOf } from "../columns.ts";
import { idNumber, idWord } from "../schema/schema.ts";
import { authorOfMessage, byWire } from "./authors.ts";
import { findInChats, findMessages, findPage, messagesOf } from "./message-rows.ts";
import { shown } from "./references.ts";
import { type Condition, holdsText, likeLiteral } from "./text-match.ts";
import { countable, largestUsed } from "./used-numbers.ts";

/** A message with the id of its chat. */
export type Found = [conversation: string, message: Message];

/** What people search and browse. */
const visible = "deleted = 0 AND view_once = 0";

const searched = ["body", "media_name"];

/** In characters. More than a page of a chat, since hits have no next page. */
const heaviest = 12_000_000;
/** The database takes no pattern that is much longer. */
const longestQuery = 1000;
export const mostInAll = 400;

/** The newest 200 that hold the text, whatever its case. Those of the `mute` kinds hold only data, and would crowd out the others. */
export function searchMessages(
  db: Database,
  conversation: string,
  query: string,
  mute: MediaKind[] = [],
): Message[] {
  if (!query.trim()) return [];
  const columns = conversation.startsWith("f:") ? [`(${shown("body")})`, "media_name"] : searched;
  const { sql, values } = saysText(columns, query, mute);
  const hits = `WHERE contact_id = ? AND ${visible} AND ${sql} ORDER BY ts DESC`;
  return messagesOf(findPage(db, { most: 200, heaviest }, hits, conversation, ...values));
}

export function searchAllMessages(db: Database, query: string, mute: MediaKind[] = []): Found[] {
  if (!query.trim()) return [];
  const { sql, values } = saysText(searched, query, mute);
  const hits = `WHERE ${visible} AND ${sql} ORDER BY ts DESC`;
  return findPage(db, { most: mostInAll, heaviest }, hits, ...values).found;
}

/** Some systems write "é" in file names as two characters, which keyboards don't. */
function saysText(columns: string[], query: string, mute: MediaKind[]): Condition {
  const text = query.trim().slice(0, longestQuery);
  const forms = new Set([text, text.normalize("NFC"), text.normalize("NFD")]);
  const found = [...forms].map((form) => holdsText(columns, form));
  const numbers = mute.map((kind) => mediaKinds.indexOf(kind));
  return {
    sql: `media_kind NOT IN (${numbers}) AND (${found.map(({ sql }) => sql).join(" OR ")})`,
    values: found.flatMap(({ values }) => values),
  };
}

export function messagesWithLabel(db: Database, label: string, conversation: string): Found[] {
  return findInChats(
    db,
    `WHERE contact_id = ? AND ${visible} AND labels IS NOT NULL AND labels LIKE ? ESCAPE '\\' ORDER BY ts DESC LIMIT 400`,
    ...[conversation, `%${likeLiteral(JSON.stringify(label))}%`],
  );
}

/** Every label in use. */
export function labelVocabulary(db: Database): Set<string> {
  const rows = db.all<{ labels: string }>("SELECT DISTINCT labels FROM messages WHERE labels IS NOT NULL");
  return new Set(rows.flatMap(({ labels }) => listOf(labels)));
}

/** The pictures and videos of a chat, the oldest first. */
export function loadMediaFor(db: Database, conversation: string): Message[] {
  const kinds = (["image", "video"] satisfies MediaKind[]).map((kind) => mediaKinds.indexOf(kind));
  return findMessages(
    db,
    `WHERE contact_id = ? AND ${visible} AND media_kind IN (${kinds}) ORDER BY ts`,
    conversation,
  );
}

/** Without an author it is the first that came under this id: reactions and pins don't say whose message they mean. */
export function messageByWire(
  db: Database,
  conversation: string,
  wire: string,
  author: string | undefined,
): Message | undefined {
  const [which, ...values] =
    author === undefined
      ? ["+contact_id = ? AND wire_id = ?", conversation, wire]
      : byWire(conversation, wire, author);
  return findMessages(db, `WHERE ${which} ORDER BY rowid LIMIT 1`, ...values)[0];
}

export function messagesByWire(
  db: Database,
  conversation: string,
  wires: string[],
  author: string,
): Message[] {
  return wires.flatMap((wire) => messageByWire(db, conversation, wire, author) ?? []);
}

/** Those of a chat that were changed, the last ones first. */
export function loadChanged(db: Database, conversation: string, most: number): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND changed_at IS NOT NULL AND deleted = 0 AND wire_id <> ''
      ORDER BY ts DESC, id DESC LIMIT ?`,
    ...[conversation, most],
  );
}

/** By a wire id, or by "local:" and the id in its chat. */
export function messageRef(db: Database, conversation: string, reference: string): Message | undefined {
  if (!reference.startsWith("local:")) return messageByWire(db, conversation, reference, undefined);
  const id = reference.slice("local:".length);
  return findMessages(db, "WHERE contact_id = ? AND id = ?", conversation, id)[0];
}

/** The messages of a chat that have one of these names as their wire id, or as their id when they have none. */
export function messagesNamed(db: Database, conversation: string, names: string[]): Message[] {
  return names.flatMap((name) => [
    ...findMessages(
      db,
      "INDEXED BY idx_messages_wire WHERE wire_id = ? AND contact_id = ?",
      name,
      conversation,
    ),
    ...findMessages(db, "WHERE contact_id = ? AND id = ? AND wire_id IS NULL", conversation, name),
  ]);
}

/** What became of an author's wire id, so that a repeat is known whether its message is loaded or not. */
export function knownWire(
  db: Database,
  conversation: string,
  wire: string,
  author: string,
): "received" | "mine" | "deleted" | undefined {
  const [which, ...values] = byWire(conversation, wire, author);
  const message = db.get<{ mine: number }>(`SELECT mine FROM messages WHERE ${which}`, ...values);
  if (message) return message.mine === 1 ? "mine" : "received";
  // Older marks don't say whose the message was.
  const mark = `SELECT 1 FROM sync_tombs WHERE wire = ? AND (author IS NULL OR author = ?)
    UNION ALL SELECT 1 FROM disappeared WHERE wire = ? AND author = ?`;
  return db.get(mark, wire, author, wire, author) ? "deleted" : undefined;
}

/** When somebody last wrote in a chat, up to the time `until`. The sender is an account, or `byUser`. */
export function lastSentFrom(
  db: Database,
  conversation: string,
  sender: string,
  until: number,
): number | undefined {
  const isTheirs = sender === byUser ? "mine = 1 AND system = 0 AND ? = ''" : "sender_id = ?";
  return time(
    db,
    `SELECT MAX(COALESCE(sent_ts, ts)) AS time FROM messages
      WHERE contact_id = ? AND ${isTheirs} AND COALESCE(sent_ts, ts) <= ?`,
    ...[conversation, sender, until],
  );
}

/** What an account has written in a chat from that time on, as its author dated it. */
export function writtenSince(db: Database, conversation: string, author: string, at: number): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND sent_ts >= ? AND system = 0 AND ${authorOfMessage} = ?`,
    ...[conversation, at, author],
  );
}

/** Whether anything of the user's own lies in this chat. */
export function hasWritten(db: Database, conversation: string): boolean {
  const sql = "SELECT 1 AS one FROM messages WHERE contact_id = ? AND mine = 1 AND system = 0 LIMIT 1";
  return db.get<{ one: number }>(sql, conversation) !== undefined;
}

export function firstTs(db: Database, conversation: string): number | undefined {
  return time(db, "SELECT MIN(ts) AS time FROM messages WHERE contact_id = ?", conversation);
}

function time(db: Database, sql: string, ...values: SqlValue[]): number | undefined {
  const found = db.get<{ time: SqlValue }>(sql, ...values)?.time;
  return typeof found === "number" ? Math.trunc(found) : undefined;
}

/**
 * The largest number that follows one of these words in the id of a message or of a chat, or 0: "m1005" counts for
 * "m". Whoever numbers new ones begins above it. Those of deleted messages count too.
 */
export function largestNumber(db: Database, words: string[]): number {
  const largest = (table: string, word: string) =>
    db.get<{ largest: number | null }>(
      `SELECT MAX(${idNumber}) AS largest FROM ${table} WHERE ${idWord} = ? AND ${idNumber} < ?`,
      ...[word, countable],
    )?.largest ?? 0;
  return Math.max(
    0,
    ...words.flatMap((word) => [largest("messages", word), largest("contacts", word), largestUsed(db, word)]),
  );
}

/**
 * The number in the wire id of what was written here last, or 0. Deleted messages count too: readers drop whatever has
 * the id of one that was taken back.
 */
export function lastWireNumber(db: Database): number {
  const last = db.get<{ wire_id: string }>(
    `SELECT wire_id FROM messages WHERE ${idWord} = 'm' AND wire_id <> '' ORDER BY ${idNumber} DESC LIMIT 1`,
  );
  const number = Number(/^w(\d+)[a-z]*-/.exec(last?.wire_id ?? "")?.[1] ?? 0);
  const deleted = db.get<{ largest: number | null }>(
    `SELECT MAX(number) AS largest FROM (SELECT CAST(substr(wire, 2) AS INTEGER) AS number FROM sync_tombs
      WHERE author = '' AND wire GLOB 'w[0-9]*') WHERE number < ?`,
    countable,
  );
  return Math.max(number < countable ? number : 0, deleted?.largest ?? 0);
}
