import { readJsonObject } from "#core/json.ts";
import type { Database, SqlValue } from "#platform/database.ts";
import { authorOfMessage } from "./authors.ts";

/**
 * Two kinds of proof follow a received message: its franking record, with which it can be reported, and its origin
 * tag, which tells where a forwarded one began. They are kept only as long as the message is there as it came.
 */
const franked = `SELECT 1 FROM messages WHERE wire_id = franks.wire AND +contact_id = franks.contact_id
  AND mine = 0 AND COALESCE(sender_id = franks.sender, 1) AND deleted = 0 AND edited = 0 AND view_once = 0 AND (body <> '' OR media_kind <> 0)`;
const tagged = `SELECT 1 FROM messages WHERE wire_id = origins.wire AND +contact_id = origins.contact_id
  AND ${authorOfMessage} = origins.author AND deleted = 0`;

/** How many franking records stay for each sender in a chat. */
const mostFranks = 20_000;

export function keepFrank(
  db: Database,
  conversation: string,
  sender: string,
  wire: string,
  record: object,
  now: number,
): void {
  db.run(
    "INSERT OR REPLACE INTO franks (wire, contact_id, sender, data, ts) VALUES (?, ?, ?, ?, ?)",
    wire,
    conversation,
    sender,
    JSON.stringify(record),
    now,
  );
  db.run(
    `DELETE FROM franks WHERE rowid IN
      (SELECT rowid FROM franks WHERE contact_id = ? AND sender = ? ORDER BY ts DESC LIMIT -1 OFFSET ${mostFranks})`,
    conversation,
    sender,
  );
}

/** All of a sender's, or `only` the one of this wire id: each holds its whole body. */
export function franksByWire(
  db: Database,
  conversation: string,
  sender: string,
  only?: string,
): Map<string, Record<string, unknown>> {
  const rows = db.all<{ wire: string; data: string }>(
    `SELECT wire, data FROM franks WHERE contact_id = ? AND sender = ?
      ${only === undefined ? "" : "AND wire = ?"} AND EXISTS (${franked})`,
    conversation,
    sender,
    ...(only === undefined ? [] : [only]),
  );
  const records = new Map<string, Record<string, unknown>>();
  for (const { wire, data } of rows) {
    const record = readJsonObject(data);
    if (record) records.set(wire, record);
  }
  return records;
}

/** Where a forwarded message began: its origin tag and the hash of its content. */
export interface Origin {
  og: string;
  h: string;
}

export function keepOrigin(
  db: Database,
  conversation: string,
  wire: string,
  author: string,
  { og, h }: Origin,
  now: number,
): void {
  db.run(
    "INSERT OR REPLACE INTO origins (contact_id, wire, author, og, h, ts) VALUES (?, ?, ?, ?, ?, ?)",
    conversation,
    wire,
    author,
    og,
    h,
    now,
  );
}

export function originOf(
  db: Database,
  conversation: string,
  wire: string,
  author: string,
): Origin | undefined {
  return db.get<Origin>(
    "SELECT og, h FROM origins WHERE contact_id = ? AND wire = ? AND author = ?",
    conversation,
    wire,
    author,
  );
}

/** For messages that are about to change. `which` is a condition on their rows. */
export function dropFranks(db: Database, which: string, ...values: SqlValue[]): void {
  db.run(`DELETE FROM franks WHERE (contact_id, wire, sender) IN (${namesOf(which)})`, ...values);
}

/** For messages that are about to go. */
export function dropProofs(db: Database, which: string, ...values: SqlValue[]): void {
  dropFranks(db, which, ...values);
  db.run(`DELETE FROM origins WHERE (contact_id, wire, author) IN (${namesOf(which)})`, ...values);
}

function namesOf(which: string): string {
  return `SELECT contact_id, wire_id, ${authorOfMessage} FROM messages WHERE ${which}`;
}

const slice = 5000;

/**
 * Deletes proofs whose message is gone, one range of rows at a time. Returns where to go on, or undefined at the
 * end.
 */
export function pruneProofs(db: Database, after: number): number | undefined {
  const end = after + slice;
  db.run(`DELETE FROM franks WHERE rowid > ? AND rowid <= ? AND NOT EXISTS (${franked})`, after, end);
  db.run(`DELETE FROM origins WHERE rowid > ? AND rowid <= ? AND NOT EXISTS (${tagged})`, after, end);
  const more = "SELECT 1 FROM franks WHERE rowid > ? UNION ALL SELECT 1 FROM origins WHERE rowid > ?";
  return db.get(more, end, end) ? end : undefined;
}
