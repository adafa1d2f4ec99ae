import { closeSync, mkdirSync, openSync } from "node:fs";
import { dirname } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { Unable } from "../unable.ts";

/** How long a start waits for the relay before it to let go of its files. */
export const handoverMs = 10_000;
/** How long a running relay does. Nobody else is answered meanwhile. */
const briefMs = 100;

/** A change to the schema: statements, or what has to look first at what the file has. */
export type Step = string | ((db: Sqlite.Database) => void);

export interface Opening {
  /** Fails soon while somebody else is writing, so that the caller can let them go on and try again. */
  readonly briefly?: boolean;
  readonly settings?: readonly string[];
  /**
   * Tables whose ids devices remember. Once an older copy of the file was put back, what is new would get the same ones again,
   * and be taken for what came before. So they go on at the time in milliseconds, which few tables outrun.
   */
  readonly remembered?: readonly string[];
}

/**
 * Opens or creates a file that only its owner can read, and runs the steps of the schema that it lacks. How many it has is its
 * `application_id`. One that has steps which this version doesn't know stays untouched.
 */
export function openDatabase(
  file: string,
  steps: readonly Step[],
  { briefly = false, settings = [], remembered = [] }: Opening = {},
): Sqlite.Database {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  // The folder may be one that others can read.
  closeSync(openSync(file, "a", 0o600));
  const db = new Sqlite(file, { timeout: briefly ? briefMs : handoverMs });
  try {
    // Some settings are written into the file.
    if (stepsIn(db) > steps.length) throw newer(file);
    // Without the full one, macOS leaves what is synced in the cache of the drive.
    const lasting = ["journal_mode = WAL", "synchronous = FULL", "fullfsync = ON", "secure_delete = ON"];
    for (const setting of [...settings, ...lasting]) db.pragma(setting);
    // Two may open it at once, and only the first is to run them.
    db.transaction(() => {
      const lacking = steps.slice(stepsIn(db));
      for (const step of lacking) {
        if (typeof step === "string") db.exec(step);
        else step(db);
      }
      if (lacking.length > 0) db.pragma(`application_id = ${steps.length}`);
    }).immediate();
    for (const table of remembered) goOn(db, table);
    if (briefly) db.pragma(`busy_timeout = ${handoverMs}`);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

function newer(file: string): Unable {
  return new Unable(
    `${file} was written by a newer version of Velmura, and is left as it is. Start that version, or put back a copy from before the update.`,
  );
}

/** For a file that requests wait for, once the relay has started. */
export function waitBriefly(db: Sqlite.Database): void {
  db.pragma(`busy_timeout = ${briefMs}`);
}

function goOn(db: Sqlite.Database, table: string): void {
  const now = Date.now();
  try {
    const { changes } = db
      .prepare("UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = ?")
      .run(now, table);
    // A table that was never written to has no row there.
    if (changes === 0) db.prepare("INSERT INTO sqlite_sequence VALUES (?, ?)").run(table, now);
  } catch (error) {
    // Then the table takes nothing new, and so no id twice. What is in it can still be fetched.
    if (!isDamage(error)) throw error;
  }
}

/** Whether somebody else was writing for as long as one waits. */
export function isBusy(error: unknown): boolean {
  return error instanceof Sqlite.SqliteError && error.code.startsWith("SQLITE_BUSY");
}

/** Whether there was no room for what was to be written, to a database or a file. */
export function isFull(error: unknown): boolean {
  return /^(SQLITE_FULL|ENOSPC|EDQUOT)$/.test((error as { code?: string }).code ?? "");
}

/** Whether a page was met that something has overwritten. */
export function isDamage(error: unknown): boolean {
  return error instanceof Sqlite.SqliteError && error.code.startsWith("SQLITE_CORRUPT");
}

function stepsIn(db: Sqlite.Database): number {
  return Number(db.pragma("application_id", { simple: true }));
}
