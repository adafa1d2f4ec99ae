import { mkdirSync } from "node:fs";
import { join } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";

export type SqlValue = string | number | Uint8Array | null;

/** How long a relay waits for the one before it to let go of the file. */
const handoverMs = 10_000;

/**
 * All that the relay keeps, in one file. What is written in one turn of the loop reaches the disk together, so
 * that many messages cost little more than one. Whoever says "done" waits for `onDisk` first.
 */
export class Store {
  #db: Sqlite.Database;
  #statements = new Map<string, Sqlite.Statement<SqlValue[]>>();
  #commit: Promise<void> | undefined;

  constructor(folder: string, tables: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#db = new Sqlite(join(folder, "relay.db"), { timeout: handoverMs });
    // Two relays on one file would each miss what the other was given.
    for (const setting of [
      "locking_mode = EXCLUSIVE",
      "auto_vacuum = INCREMENTAL",
      "journal_mode = WAL",
      "synchronous = FULL",
      "foreign_keys = ON",
    ]) {
      this.#db.pragma(setting);
    }
    this.#db.transaction(() => this.#db.exec(tables))();
  }

  run(sql: string, ...values: SqlValue[]): { changes: number; lastId: number } {
    this.#begin();
    const { changes, lastInsertRowid } = this.#prepared(sql).run(...values);
    return { changes, lastId: Number(lastInsertRowid) };
  }

  get<Row>(sql: string, ...values: SqlValue[]): Row | undefined {
    return this.#prepared(sql).get(...values) as Row | undefined;
  }

  all<Row>(sql: string, ...values: SqlValue[]): Row[] {
    return this.#prepared(sql).all(...values) as Row[];
  }

  /** All of the work is kept, or none of it. */
  whole<T>(work: () => T): T {
    this.#begin();
    return this.#db.transaction(work)();
  }

  /** When all that was written so far can no longer get lost. */
  async onDisk(): Promise<void> {
    await this.#commit;
  }

  /** Gives the room of what was deleted back to the machine. */
  shrink(): void {
    if (!this.#db.inTransaction) this.#db.pragma("incremental_vacuum");
  }

  async close(): Promise<void> {
    await this.#commit?.catch(() => {});
    this.#db.close();
  }

  #begin(): void {
    if (this.#commit) return;
    this.#db.exec("BEGIN IMMEDIATE");
    this.#commit = new Promise((resolve, reject) => {
      setImmediate(() => {
        this.#commit = undefined;
        try {
          this.#db.exec("COMMIT");
          resolve();
        } catch (error) {
          if (this.#db.inTransaction) this.#db.exec("ROLLBACK");
          reject(error);
        }
      });
    });
    // Somebody may write without waiting for it.
    this.#commit.catch(() => {});
  }

  #prepared(sql: string): Sqlite.Statement<SqlValue[]> {
    const statement = this.#statements.get(sql) ?? this.#db.prepare<SqlValue[]>(sql);
    this.#statements.set(sql, statement);
    return statement;
  }
}
