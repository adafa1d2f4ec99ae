import type { Database } from "#platform/database.ts";
import type { Message } from "#records/message.ts";
import { insertMessage } from "./message-changes.ts";
import { findMessages } from "./message-rows.ts";
import { mirrorIntoRefs, shown, sourceRow, type TouchedEntry } from "./references.ts";
import { holdsText } from "./text-match.ts";

const one = "contact_id = ? AND id = ?";

/** `hidden` has the ids of entries that the user has deleted, and may still bring back. */
const listed = "contact_id = ? AND deleted = 0 AND id NOT IN (SELECT value FROM json_each(?))";

/** A new entry with what its source says now, or why there is none. */
export type Filed = Message | "filed" | "gone";

/** References, and copies of notes. */
export function fileEntries(db: Database, notebook: string, entries: Message[]): Filed[] {
  return entries.map((entry) => fileEntry(db, notebook, entry));
}

function fileEntry(db: Database, notebook: string, entry: Message): Filed {
  const { filedFromAccount = null, filedFromChat = null, id, refWire = null } = entry;
  const isFiled = db.get(
    `SELECT 1 FROM messages WHERE filed_from_chat = ? AND ref_wire = ? AND filed_from_account IS ? AND +contact_id = ?`,
    filedFromChat,
    refWire,
    filedFromAccount,
    notebook,
  );
  if (isFiled) return "filed";
  if (!db.get("SELECT 1 FROM contacts WHERE id = ?", notebook)) return "gone";
  insertMessage(db, notebook, entry);
  db.run(`DELETE FROM messages WHERE ${one} AND ref_wire IS NOT NULL AND ${sourceRow} IS NULL`, notebook, id);
  mirrorIntoRefs(db, notebook, id);
  return findMessages(db, `WHERE ${one}`, notebook, id)[0] ?? "gone";
}

/** Catches up with what the triggers didn't see, such as a restored backup. */
export function resolveReferences(db: Database, notebook: string): TouchedEntry[] {
  const orphans = db.lists(
    `DELETE FROM messages WHERE contact_id = ? AND ref_wire IS NOT NULL AND ${sourceRow} IS NULL RETURNING id`,
    notebook,
  );
  return [
    ...orphans.map(([id]) => ({ notebook, id: String(id), gone: true })),
    ...mirrorIntoRefs(db, notebook).map((id) => ({ notebook, id, gone: false })),
  ];
}

/** Whether a notebook refers to this chat, or to one of these messages of it. */
export function hasFiled(db: Database, chat: string, ids?: string[]): boolean {
  const entry = "SELECT 1 FROM messages WHERE filed_from_chat = ? AND ref_wire IS NOT NULL";
  if (!ids) return db.get(entry, chat) !== undefined;
  const source = `(SELECT source.id FROM messages source WHERE source.rowid = ${sourceRow})`;
  const these = `${entry} AND ${source} IN (SELECT value FROM json_each(?))`;
  return db.get(these, chat, JSON.stringify(ids)) !== undefined;
}

export function countEntries(db: Database, notebook: string, hidden: string[]): number {
  const count = `SELECT COUNT(*) FROM messages WHERE ${listed} AND system = 0`;
  return Number(db.lists(count, notebook, JSON.stringify(hidden))[0]?.[0] ?? 0);
}

/** The oldest whose text, file name or sender holds the query. */
export function findEntry(
  db: Database,
  notebook: string,
  hidden: string[],
  query: string,
): Message | undefined {
  const said = `(${shown("body")} || ' ' || COALESCE(media_name, '') || ' ' || COALESCE(filed_from_label, ''))`;
  const { sql, values } = holdsText([said], query);
  const first = `WHERE ${listed} AND ${sql} ORDER BY sent_ts, id LIMIT 1`;
  return findMessages(db, first, notebook, JSON.stringify(hidden), ...values)[0];
}
