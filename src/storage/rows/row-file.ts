import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import type { Database, Databases } from "#platform/database.ts";
import { PlatformError } from "#platform/platform.ts";
import { orIfDamaged } from "../history/report.ts";

export interface RowTable {
  readonly name: string;
  /** Its values are read one at a time, when they are needed. */
  readonly large: boolean;
}

/** The value is JSON. Null deletes the row. */
export type RowChange = [table: RowTable, id: string, value: string | null];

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
    this.#db = begin(this.databases, rowFileName(this.slot), key);
  }

  /** For an open file of which a page is damaged: the rows that can be read go into a new one, which takes its place. */
  salvage(key: string, tables: readonly RowTable[]): void {
    const name = rowFileName(this.slot);
    // Named after it, so that it goes with the account if the program ends here.
    const copy = `${name}-new`;
    this.databases.remove(copy);
    const fresh = begin(this.databases, copy, key);
    try {
      fresh.transaction(() => {
        // From both ends, each up to a damaged page.
        for (const order of ["", "DESC"]) {
          copyRows(this.#open, fresh, "rows", `ORDER BY name ${order}, id ${order}`);
          copyRows(this.#open, fresh, "large_rows", `NOT INDEXED ORDER BY rowid ${order}`);
          // Between two damaged pages, each table is found by its name.
          for (const table of tables)
            copyRows(this.#open, fresh, placeOf(table), `WHERE name = ? ORDER BY id ${order}`, table.name);
        }
      });
    } finally {
      fresh.close();
    }
    this.close();
    this.databases.rename(copy, name);
    this.open(key);
  }

  /** A JSON list of whole tables. As UTF-8, because one block of bytes crosses to a page many times faster than thousands of texts. */
  readAll(tables: readonly RowTable[]): Uint8Array {
    const parts = tables.flatMap((table, index) => [utf8(index > 0 ? "," : "["), this.#allOf(table)]);
    return concatBytes(...parts, utf8("]"));
  }

  /**
   * A list of ids, each followed by its value, or by `true` in the place of a large one. As an object with thousands of ids, it would take
   * a page more than twice as long to read.
   */
  #allOf(table: RowTable): Uint8Array {
    const pair = `json_quote(id) || ',' || ${table.large ? "'true'" : "value"}`;
    const list = `CAST('[' || coalesce(group_concat(${pair}), '') || ']' AS BLOB)`;
    const [[json] = []] = this.#open.lists(
      `SELECT ${list} FROM ${placeOf(table)} WHERE name = ?`,
      table.name,
    );
    return json as Uint8Array;
  }

  read(table: RowTable, id: string): string | undefined {
    const sql = `SELECT value FROM ${placeOf(table)} WHERE name = ? AND id = ?`;
    return this.#open.get<{ value: string }>(sql, table.name, id)?.value;
  }

  /** With `onlyMissing`, rows that are there already stay as they are. */
  write(changes: readonly RowChange[], { onlyMissing = false } = {}): void {
    const db = this.#open;
    const insert = `INSERT OR ${onlyMissing ? "IGNORE" : "REPLACE"}`;
    db.transaction(() => {
      for (const [table, given, value] of changes) {
        // SQLite would keep half a character, which a peer may have put into a name, as bytes that are no text.
        const id = fromUtf8(utf8(given));
        if (value === null) db.run(`DELETE FROM ${placeOf(table)} WHERE name = ? AND id = ?`, table.name, id);
        else db.run(`${insert} INTO ${placeOf(table)} VALUES (?, ?, ?)`, table.name, id, value);
      }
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

function begin(databases: Databases, name: string, key: string): Database {
  // In this notation the engine takes the key as it is. Stretching a random key would only slow the start.
  const db = databases.open(name, `x'${key}'`);
  const columns = "name TEXT NOT NULL, id TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (name, id)";
  db.run(`CREATE TABLE IF NOT EXISTS rows (${columns}) WITHOUT ROWID`);
  // With a rowid the ids lie in an index apart from the values, and can be listed without decrypting those.
  db.run(`CREATE TABLE IF NOT EXISTS large_rows (${columns})`);
  return db;
}

function copyRows(from: Database, to: Database, table: string, which: string, ...values: string[]): void {
  orIfDamaged(() =>
    from.walk(`SELECT name, id, value FROM ${table} ${which}`, values, (row) => {
      to.run(`INSERT OR IGNORE INTO ${table} (name, id, value) VALUES (?, ?, ?)`, ...row);
      return true;
    }),
  );
}

function placeOf({ large }: RowTable): string {
  return large ? "large_rows" : "rows";
}
