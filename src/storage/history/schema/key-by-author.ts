import type { Database } from "#platform/database.ts";
import { authorOfMessage } from "../messages/authors.ts";

/**
 * Proofs and the marks of deletions were kept by a wire id without its author, so that whoever guessed one replaced
 * somebody else's row. This gives their tables keys that include the author.
 */
export function keyByAuthor(db: Database): void {
  rebuild(
    db,
    "franks",
    `wire TEXT NOT NULL, contact_id TEXT NOT NULL, sender TEXT NOT NULL, data TEXT NOT NULL, ts INTEGER NOT NULL,
      PRIMARY KEY (contact_id, wire, sender)`,
    "SELECT wire, contact_id, sender, data, ts FROM franks",
  );
  rebuild(
    db,
    "sync_tombs",
    "wire TEXT NOT NULL, at INTEGER NOT NULL, author TEXT, PRIMARY KEY (wire, author)",
    "SELECT wire, at, author FROM sync_tombs",
  );
  // Where several messages have a tag's wire id, nobody can tell whose it is, and it goes.
  rebuild(
    db,
    "origins",
    `wire TEXT NOT NULL, og TEXT NOT NULL, h TEXT NOT NULL, ts INTEGER NOT NULL, contact_id TEXT, author TEXT,
      PRIMARY KEY (contact_id, wire, author)`,
    `SELECT wire, og, h, origins.ts, messages.contact_id, ${authorOfMessage}
      FROM origins JOIN messages ON wire_id = wire GROUP BY wire HAVING COUNT(*) = 1`,
  );
}

/** The engine can't change the key of a table. */
function rebuild(db: Database, table: string, columns: string, rows: string): void {
  db.run(`CREATE TABLE rebuilt (${columns})`);
  db.run(`INSERT OR IGNORE INTO rebuilt ${rows}`);
  db.run(`DROP TABLE ${table}`);
  db.run(`ALTER TABLE rebuilt RENAME TO ${table}`);
}
