import { closeSync, mkdirSync, openSync } from "node:fs";
import { dirname } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";

/** How long a start waits for the relay before it to let go of a file. */
const handoverMs = 10_000;
/** How long a running relay does. Nobody else is answered meanwhile. */
const briefMs = 100;

/** What is said to whoever started this, in place of a trace. */
export class NewerFile extends Error {
  constructor(file: string) {
    super(
      `${file} was written by a newer version of Velmura, and is left as it is. Start that version, or put back a copy from before the update.`,
    );
  }
}

export interface Opening {
  /** Nobody else can open it meanwhile. */
  readonly alone?: boolean;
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
 * Opens or creates a file that only its owner can read, and runs the steps of the schema that it lacks. One that has steps
 * which this version doesn't know stays untouched.
 */
export function openDatabase(
  file: string,
  steps: readonly string[],
  { alone = false, briefly = false, settings = [], remembered = [] }: Opening = {},
): Sqlite.Database {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  // The folder may be one that others can read.
  closeSync(openSync(file, "a", 0o600));
  const db = new Sqlite(file, { timeout: briefly ? briefMs : handoverMs });
  try {
    if (alone) db.pragma("locking_mode = EXCLUSIVE");
    // Some settings are written into the file.
    if (numberIn(db, "application_id") > steps.length) throw new NewerFile(file);
    // Without the full one, macOS leaves what is synced in the cache of the drive.
    const lasting = ["journal_mode = WAL", "synchronous = FULL", "fullfsync = ON", "secure_delete = ON"];
    for (const setting of [...settings, ...lasting]) db.pragma(setting);
    // Two may open it at once, and only the first is to run them.
    db.transaction(() => {
      const done = stepsDone(db, steps);
      for (const step of steps.slice(done)) db.exec(step);
      note(db, steps.length);
    }).immediate();
    for (const table of remembered) goOn(db, table);
    if (briefly) db.pragma(`busy_timeout = ${handoverMs}`);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** For a file that requests wait for, once the relay has started. */
export function waitBriefly(db: Sqlite.Database): void {
  db.pragma(`busy_timeout = ${briefMs}`);
}

/**
 * The number of steps is the file's `application_id`. It was its `user_version` once, and the versions from then put down
 * their own there without looking. They take a file that has none for a new one, fail to make its tables, and leave it alone.
 */
function note(db: Sqlite.Database, done: number): void {
  if (numberIn(db, "application_id") === done) return;
  db.pragma(`application_id = ${done}`);
  db.pragma("user_version = 0");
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

/** Whether a page was met that something has overwritten. */
export function isDamage(error: unknown): boolean {
  return error instanceof Sqlite.SqliteError && error.code.startsWith("SQLITE_CORRUPT");
}

function stepsDone(db: Sqlite.Database, steps: readonly string[]): number {
  const noted = numberIn(db, "user_version");
  return numberIn(db, "application_id") || (noted && stepsSeen(db, steps, noted));
}

/** An older version may have been started on the file, and have put down too few. The tables show how many there were. */
function stepsSeen(db: Sqlite.Database, steps: readonly string[], noted: number): number {
  const model = new Sqlite(":memory:");
  try {
    const found = shapeOf(db);
    const at = steps.findIndex((step, index) => {
      model.exec(step);
      return index + 1 >= noted && shapeOf(model) === found;
    });
    return at < 0 ? noted : at + 1;
  } finally {
    model.close();
  }
}

function shapeOf(db: Sqlite.Database): string {
  return db.prepare("SELECT sql FROM sqlite_schema WHERE sql IS NOT NULL ORDER BY name").pluck().all().join();
}

function numberIn(db: Sqlite.Database, pragma: "application_id" | "user_version"): number {
  return Number(db.pragma(pragma, { simple: true }));
}
