import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type Sqlite from "better-sqlite3-multiple-ciphers";
import { isBusy, isDamage, type Opening, openDatabase, type Step, waitBriefly } from "./database.ts";
import type { Pieces } from "./sweeps.ts";

export type SqlValue = string | number | Uint8Array | null;
/** One for each question mark, or all of them by their names in the statement. */
export type SqlValues = SqlValue[] | [Readonly<Record<string, SqlValue>>];

/**
 * The most pieces of work in one commit. Under load a turn of the loop can last until every connection has been read,
 * and all that came would wait in memory.
 */
const largestGroup = 200;

/** Ten seconds of a relay that writes without a pause. */
const mostTries = 100;

/** What sweeps do at once. */
const rowsAtOnce = 20;
const pagesAtOnce = 100;
/** So many freed pages are overwritten in one commit, or few more. */
const pagesTogether = 500;

/** What reaches the disk together. */
interface Group {
  readonly committed: Promise<void>;
  readonly end: () => void;
  size: number;
}

export interface StoreFile extends Pick<Opening, "briefly" | "remembered"> {
  readonly name?: string;
}

/**
 * What the relay keeps, in one file. What is written in one turn of the loop reaches the disk together, so
 * that many messages cost little more than one. Whoever says "done" waits for `onDisk` first.
 */
export class Store {
  #db: Sqlite.Database;
  #statements = new Map<string, Sqlite.Statement<unknown[]>>();
  #group: Group | undefined;
  #depth = 0;

  constructor(
    folder: string,
    steps: readonly Step[],
    { name = "relay.db", briefly = false, remembered = [] }: StoreFile = {},
  ) {
    const settings = ["auto_vacuum = INCREMENTAL", "foreign_keys = ON"];
    this.#db = openDatabase(join(folder, name), steps, { briefly, settings, remembered });
  }

  /** Lets the store serve requests, which wait only briefly for a lock. */
  serve(): void {
    waitBriefly(this.#db);
  }

  run(sql: string, ...values: SqlValues): { changes: number; lastId: number } {
    this.#begin();
    const { changes, lastInsertRowid } = this.#sparingNext(() => this.#prepared(sql).run(...values));
    return { changes, lastId: Number(lastInsertRowid) };
  }

  get<Row>(sql: string, ...values: SqlValue[]): Row | undefined {
    return this.#sparingNext(() => this.#prepared(sql).get(...values)) as Row | undefined;
  }

  all<Row>(sql: string, ...values: SqlValue[]): Row[] {
    return this.#sparingNext(() => this.#prepared(sql).all(...values)) as Row[];
  }

  /** Row by row. Nothing else can be asked meanwhile. */
  *each<Row>(sql: string, ...values: SqlValue[]): Iterable<Row> {
    try {
      yield* this.#prepared(sql).iterate(...values) as Iterable<Row>;
    } catch (error) {
      this.#spareNext(error);
      throw error;
    }
  }

  /** All of the work is kept, or none of it. */
  whole<T>(work: () => T): T {
    if (this.#group && this.#depth === 0 && this.#group.size++ >= largestGroup) this.#group.end();
    this.#begin();
    return this.#sparingNext(() => {
      this.#depth++;
      try {
        return this.#db.transaction(work)();
      } finally {
        this.#depth--;
      }
    });
  }

  /** When all that was written so far can no longer get lost. */
  async onDisk(): Promise<void> {
    await this.#group?.committed;
  }

  /** Puts on the disk at once what was written so far, also for somebody of this process who would wait for it in vain. */
  async commit(): Promise<void> {
    const committed = this.#group?.committed;
    this.#group?.end();
    await committed;
  }

  /** Repeats work that is told how many rows it may take and gives how many it took, until it finds fewer. */
  *inPieces(work: (most: number) => number, most = rowsAtOnce): Pieces {
    let free = this.#freePages;
    while (this.whole(() => work(most)) === most) {
      const isLarge = this.#freePages > free + pagesTogether;
      yield isLarge;
      if (isLarge) free = this.#freePages;
    }
  }

  /** Deletes without overwriting the freed pages, which takes less than half as long: for very much that anybody could read anyway. */
  drop(sql: string, ...values: SqlValue[]): { changes: number } {
    this.#db.pragma("secure_delete = OFF");
    try {
      return this.run(sql, ...values);
    } finally {
      this.#db.pragma("secure_delete = ON");
    }
  }

  /** Gives the room of what was deleted back to the machine, and keeps no second copy of it. */
  *shrink(): Pieces {
    const free = this.#freePages;
    for (let given = 0; given < free; given += pagesAtOnce) {
      this.whole(() => this.#db.pragma(`incremental_vacuum(${pagesAtOnce})`));
      yield false;
    }
    this.#group?.end();
    this.#db.pragma("wal_checkpoint(TRUNCATE)");
  }

  async close(): Promise<void> {
    await this.#group?.committed.catch(() => {});
    this.#db.close();
  }

  get #freePages(): number {
    return Number(this.#db.pragma("freelist_count", { simple: true }));
  }

  #sparingNext<T>(work: () => T): T {
    try {
      return work();
    } catch (error) {
      this.#spareNext(error);
      throw error;
    }
  }

  /**
   * Once anything has met a damaged page, if only to read it, the open transaction takes nothing more. What comes next is to
   * have another one.
   */
  #spareNext(error: unknown): void {
    if (isDamage(error) && this.#depth === 0) this.#group?.end();
  }

  #begin(): void {
    if (this.#group && !this.#db.inTransaction) {
      // A full disk can undo all that was written together, also in the middle of a piece of work. None of it counts.
      if (this.#depth > 0) throw new Error("what was written before this is undone");
      this.#group.end();
    }
    if (this.#group) return;
    this.#db.exec("BEGIN IMMEDIATE");
    let end = () => {};
    const committed = new Promise<void>((resolve, reject) => {
      end = () => {
        if (this.#group?.committed !== committed) return;
        this.#group = undefined;
        try {
          this.#db.exec("COMMIT");
          resolve();
        } catch (error) {
          if (this.#db.inTransaction) this.#db.exec("ROLLBACK");
          reject(error);
        }
      };
    });
    // Not every writer awaits the commit, and a failure must not count as unhandled.
    committed.catch(() => {});
    this.#group = { committed, end, size: 1 };
    setImmediate(end);
  }

  #prepared(sql: string): Sqlite.Statement<unknown[]> {
    const statement = this.#statements.get(sql) ?? this.#db.prepare<unknown[]>(sql);
    this.#statements.set(sql, statement);
    return statement;
  }
}

/** For commands: does all of the work on one of these files, or none of it, also while the relay runs. */
export async function besideRelay<T>(
  folder: string,
  steps: readonly Step[],
  file: StoreFile,
  work: (store: Store) => T,
): Promise<T> {
  const store = await opened(folder, steps, file);
  try {
    const done = store.whole(() => work(store));
    await store.commit();
    return done;
  } finally {
    await store.close();
  }
}

/** A relay of the same process can end what it is writing only between two tries. */
async function opened(folder: string, steps: readonly Step[], file: StoreFile): Promise<Store> {
  for (let tries = 1; ; tries++) {
    await nextTurn();
    try {
      return new Store(folder, steps, { ...file, briefly: true });
    } catch (error) {
      if (!isBusy(error) || tries === mostTries) throw error;
    }
  }
}
