import type { Database } from "#platform/database.ts";
import type { Message } from "#records/message.ts";
import { findInChats, findMessages } from "./message-rows.ts";
import type { Found } from "./message-search.ts";

/**
 * Must match the condition of the partial index, or SQLite scans the whole history. With a plus sign before `contact_id`, it
 * takes that index rather than the one of the chat.
 */
export const undelivered = "mine = 1 AND status < 2";

/** Own messages that left since then and reached nobody. The oldest come first. */
export function loadUndelivered(db: Database, since: number): Found[] {
  return findInChats(
    db,
    `WHERE ${undelivered} AND deleted = 0 AND wire_id <> '' AND status = 1 AND ts > ? ORDER BY ts, id`,
    since,
  );
}

/** By its names. */
export interface OwnMessage {
  readonly id: string;
  readonly wire: string;
}

const own = `SELECT id, wire_id AS wire FROM messages
  WHERE mine = 1 AND system = 0 AND deleted = 0 AND wire_id <> ''`;

/** Own messages of a chat that left before then and reached nobody, and those of these `wires` that have never left. */
export function loadForgotten(
  db: Database,
  conversation: string,
  before: number,
  wires: readonly string[],
): OwnMessage[] {
  return db.all(
    `${own} AND status < 2 AND +contact_id = ? AND (status = 1 AND ts <= ? OR status = 0 AND wire_id IN (SELECT value FROM json_each(?)))
      ORDER BY ts, id`,
    conversation,
    before,
    JSON.stringify(wires),
  );
}

/**
 * Own messages in a group since then of which this member hasn't said that they came. Backups of earlier versions don't tell who has said so,
 * only whether anybody has.
 */
export function loadUnconfirmed(
  db: Database,
  group: string,
  member: string,
  since: number,
  before = Number.MAX_SAFE_INTEGER,
): OwnMessage[] {
  return db.all(
    `${own} AND contact_id = ? AND status > 0 AND sent_ts >= ? AND sent_ts < ?
      AND (status = 1 OR delivered_by IS NOT NULL)
      AND NOT EXISTS (SELECT 1 FROM json_each(COALESCE(delivered_by, '[]')) WHERE value = ?) ORDER BY sent_ts, id`,
    group,
    since,
    before,
    member,
  );
}

/** How many own messages of a chat, or of these, have yet to leave, and how many have left and reached nobody. */
export function countUndelivered(
  db: Database,
  conversation: string,
  ids?: string[],
): { unsent: number; sent: number } {
  const among = ids ? "AND id IN (SELECT value FROM json_each(?))" : "";
  const count = `SELECT COUNT(*) FILTER (WHERE status = 0), COUNT(*) FILTER (WHERE status = 1) FROM messages
    WHERE ${undelivered} AND deleted = 0 AND +contact_id = ? ${among}`;
  const [counts] = db.lists(count, conversation, ...(ids ? [JSON.stringify(ids)] : []));
  return { unsent: Number(counts?.[0]), sent: Number(counts?.[1]) };
}

const mostDelivered = 400;

/** Own messages of a chat that were sent since then and arrived: the newest 400, the oldest of them first. */
export function loadDelivered(db: Database, conversation: string, since: number): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND sent_ts >= ? AND mine = 1 AND status >= 2 AND deleted = 0 AND wire_id <> ''
    ORDER BY sent_ts DESC, id DESC LIMIT ${mostDelivered}`,
    conversation,
    since,
  ).reverse();
}

/** Own messages whose file has no key: it is being sealed, or that was interrupted. Those of notebooks count as sent. */
export function loadUnsealed(db: Database): Found[] {
  return findInChats(
    db,
    `WHERE ${undelivered} AND media_path IS NOT NULL AND media_key IS NULL AND media_gone = 0 AND id GLOB 'm*'`,
  );
}
