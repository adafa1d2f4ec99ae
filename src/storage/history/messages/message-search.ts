import type { Database, SqlValue } from "#platform/database.ts";
import { byUser, type MediaKind, type Message, mediaKinds } from "#records/message.ts";
import { listOf } from "../columns.ts";
import { orIfDamaged } from "../report.ts";
import { idNumber, idWord } from "../schema/schema.ts";
import { authorOfMessage, byWire } from "./authors.ts";
import { findInChats, findMessages, findPage, type Page } from "./message-rows.ts";
import { shown } from "./references.ts";
import { type Condition, holdsText, likeLiteral } from "./text-match.ts";
import { countable, largestUsed } from "./used-numbers.ts";

/** A message with the id of its chat. */
export type Found = [conversation: string, message: Message];

/** What people search and browse. */
const visible = "deleted = 0 AND view_once = 0";

/** A text that is being written waits for a search no longer than it takes to look through so many messages. */
const lookedThroughAtOnce = 4000;
/** The database takes no pattern that is much longer. */
const longestQuery = 1000;

/** Where a search goes on, and how much it may still find. */
export interface SearchPlace {
  /** Of the message that it looked at last. */
  readonly ts: number;
  readonly row: number;
  readonly most: number;
  /** In characters. Others choose how long their messages are. */
  readonly heaviest: number;
}

/** What a search has found in some of the messages. It goes through them from the newest to the oldest. */
export interface SearchPart {
  readonly found: Found[];
  /** Nothing once it has found all. */
  readonly next: SearchPlace | undefined;
}

const newest = { ts: Number.MAX_SAFE_INTEGER, row: Number.MAX_SAFE_INTEGER, heaviest: 12_000_000 };
const nothing: SearchPart = { found: [], next: undefined };

/** The newest 200 that hold the text, whatever its case. Those of the `mute` kinds hold only data, and would crowd out the others. */
export function searchMessages(
  db: Database,
  conversation: string,
  query: string,
  mute: MediaKind[] = [],
  from: SearchPlace = { ...newest, most: 200 },
): SearchPart {
  if (!query.trim()) return nothing;
  const end = endOfPart(db, from, conversation);
  return partOf(from, end, [findText(db, saysText(query, mute, conversation), from, end, conversation)]);
}

/**
 * The newest 400 messages of all chats that hold the text, whatever its case. Where one is damaged, each chat is searched on its own, and
 * only the chats with such a message are left out.
 */
export function searchAllMessages(
  db: Database,
  query: string,
  mute: MediaKind[] = [],
  from: SearchPlace = { ...newest, most: 400 },
): SearchPart {
  if (!query.trim()) return nothing;
  const says = saysText(query, mute);
  // When the index that knows it is damaged, this part has all that is left.
  const end = orIfDamaged(() => endOfPart(db, from));
  const findIn = (conversation?: string) =>
    orIfDamaged(() => db.snapshot(() => findText(db, says, from, end, conversation)));
  const whole = findIn();
  if (whole) return partOf(from, end, [whole]);
  const chats = db.lists("SELECT id FROM contacts").flatMap(([id]) => findIn(String(id)) ?? []);
  return partOf(from, end, chats);
}

type Row = Pick<SearchPlace, "ts" | "row">;

/** What is older than that, in one chat or in all. */
function before({ row, ts }: Row, conversation: string | undefined): [sql: string, ...values: SqlValue[]] {
  const older = "(ts, rowid) < (?, ?)";
  return conversation === undefined
    ? [older, ts, row]
    : [`contact_id = ? AND ${older}`, conversation, ts, row];
}

/** The last message that is looked at before others get their turn; nothing when fewer are left. */
function endOfPart(db: Database, from: Row, conversation?: string): Row | undefined {
  const [older, ...values] = before(from, conversation);
  return db.get<Row>(
    `SELECT ts, rowid AS row FROM messages WHERE ${older}
      ORDER BY ts DESC, rowid DESC LIMIT 1 OFFSET ${lookedThroughAtOnce - 1}`,
    ...values,
  );
}

function findText(
  db: Database,
  says: Condition,
  from: SearchPlace,
  end: Row = { ts: -Infinity, row: 0 },
  conversation?: string,
): Page {
  const [older, ...values] = before(from, conversation);
  return findPage(
    db,
    from,
    `WHERE ${older} AND (ts, rowid) >= (?, ?) AND ${visible} AND ${says.sql} ORDER BY ts DESC, rowid DESC`,
    ...values,
    end.ts,
    end.row,
    ...says.values,
  );
}

function partOf(from: SearchPlace, end: Row | undefined, pages: Page[]): SearchPart {
  const found = pages
    .flatMap((page) => page.found)
    .sort(([, a], [, b]) => b.ts - a.ts)
    .slice(0, from.most);
  const most = from.most - found.length;
  const heaviest = from.heaviest - pages.reduce((sum, { weight }) => sum + weight, 0);
  return { found, next: end && most > 0 && heaviest > 0 ? { ...end, most, heaviest } : undefined };
}

/** Some systems write "é" in file names as two characters, which keyboards don't. */
function saysText(query: string, mute: MediaKind[], conversation = ""): Condition {
  const columns = [conversation.startsWith("f:") ? `(${shown("body")})` : "body", "media_name"];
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
    conversation,
    `%${likeLiteral(JSON.stringify(label))}%`,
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
  // The plus sign keeps it from going through the whole chat in the order of time.
  return findMessages(
    db,
    `WHERE contact_id = ? AND ${visible} AND media_kind > 0 AND media_kind IN (${kinds}) ORDER BY +ts`,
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

/** The messages of a chat that were changed, the last ones first. */
export function loadChanged(db: Database, conversation: string, most: number): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND changed_at IS NOT NULL AND deleted = 0 AND wire_id <> ''
      ORDER BY ts DESC, id DESC LIMIT ?`,
    conversation,
    most,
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
    conversation,
    sender,
    until,
  );
}

/** What an account has written in a chat from one time until another, as its author dated it. */
export function writtenBetween(
  db: Database,
  conversation: string,
  author: string,
  from: number,
  to: number,
): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND sent_ts >= ? AND sent_ts < ? AND system = 0 AND ${authorOfMessage} = ?`,
    conversation,
    from,
    to,
    author,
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
      word,
      countable,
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
