import type { Database, Databases } from "#platform/database.ts";
import { PlatformError } from "#platform/platform.ts";

/** The value is JSON. */
export type Row = [table: string, id: string, value: string];

/** Null deletes the row. */
export type RowChange = [table: string, id: string, value: string | null];

/** So many rows are read with one call, which keeps an answer far below what the bridge carries. */
const rowsPerPage = 2000;

export function rowFileName(slot: string): string {
  return `velmura_rows${slot && `-${slot}`}.db`;
}

/** The encrypted database of an account's rows. It lives in a thread beside its file; each call is one transaction. */
export class RowFile {
  #db: Database | undefined;

  constructor(
    private readonly slot: string,
    private readonly databases: Databases,
  ) {}

  /** `key` is 32 random bytes in hex. A file that it can't read is left as it is: it has the keys that were pinned. */
  open(key: string): void {
    this.close();
    // In this notation the engine takes the key as it is. Stretching a random key would only slow the start.
    this.#db = this.databases.open(rowFileName(this.slot), `x'${key}'`);
    this.#db.run(`CREATE TABLE IF NOT EXISTS rows (
      name TEXT NOT NULL, id TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (name, id))`);
  }

  /** The first page comes after 0; `next` is missing on the last. */
  page(after: number): { rows: Row[]; next?: number } {
    const sql = "SELECT name, id, value, rowid FROM rows WHERE rowid > ? ORDER BY rowid LIMIT ?";
    const rows = this.#open.lists(sql, after, rowsPerPage);
    const places = rows.map((row) => Number(row.pop()));
    const next = places[rowsPerPage - 1];
    return { rows: rows as Row[], ...(next !== undefined && { next }) };
  }

  write(changes: readonly RowChange[]): void {
    const db = this.#open;
    db.transaction(() => {
      for (const [table, id, value] of changes) {
        if (value === null) db.run("DELETE FROM rows WHERE name = ? AND id = ?", table, id);
        else db.run("INSERT OR REPLACE INTO rows VALUES (?, ?, ?)", table, id, value);
      }
    });
  }

  /** Rows that are there already stay as they are. */
  addMissing(rows: readonly Row[]): void {
    const db = this.#open;
    db.transaction(() => {
      for (const row of rows) db.run("INSERT OR IGNORE INTO rows VALUES (?, ?, ?)", ...row);
    });
  }

  close(): void {
    this.#db?.close();
    this.#db = undefined;
  }

  get #open(): Database {
    if (!this.#db) throw new PlatformError("gone", "the rows are closed");
    return this.#db;
  }
}
