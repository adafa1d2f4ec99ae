import type { Database } from "#platform/database.ts";

/** Moves the messages of one chat into another, takes the first one away, and tells how many were moved. */
export function foldContactRows(db: Database, from: string, into: string): number {
  if (from === into) return 0;
  // First, or the references to a duplicate would go with it.
  db.run(
    "UPDATE messages SET filed_from_chat = ? WHERE filed_from_chat = ? AND ref_wire IS NOT NULL",
    into,
    from,
  );
  const known = "SELECT wire_id, mine FROM messages WHERE contact_id = ? AND wire_id IS NOT NULL";
  db.run(`DELETE FROM messages WHERE contact_id = ? AND (wire_id, mine) IN (${known})`, from, into);
  const taken = "SELECT id FROM messages WHERE contact_id = ?";
  db.run(
    `UPDATE messages SET id = ? || '~' || id WHERE contact_id = ? AND id IN (${taken})`,
    from,
    from,
    into,
  );
  const { changes } = db.run(
    "UPDATE OR REPLACE messages SET contact_id = ? WHERE contact_id = ?",
    into,
    from,
  );
  for (const proofs of ["franks", "origins"])
    db.run(`UPDATE OR REPLACE ${proofs} SET contact_id = ? WHERE contact_id = ?`, into, from);
  db.run("UPDATE outbox SET contact_id = ? WHERE contact_id = ?", into, from);
  const latest = "SELECT MAX(ts) FROM messages WHERE contact_id = ?";
  db.run(`UPDATE contacts SET sort_ts = MAX(sort_ts, COALESCE((${latest}), 0)) WHERE id = ?`, into, into);
  db.run("DELETE FROM contacts WHERE id = ?", from);
  return changes;
}
