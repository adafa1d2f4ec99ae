import { closeSync, mkdirSync, openSync } from "node:fs";
import { dirname } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";

/** How long a relay waits for the one before it to let go of a file. */
const handoverMs = 10_000;

/** Opens or creates a file that only its owner can read, and runs the steps of the schema that it lacks. */
export function openDatabase(
  file: string,
  steps: readonly string[],
  settings: readonly string[] = [],
): Sqlite.Database {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  // The folder may be one that others can read.
  closeSync(openSync(file, "a", 0o600));
  const db = new Sqlite(file, { timeout: handoverMs });
  for (const setting of [...settings, "journal_mode = WAL", "synchronous = FULL", "secure_delete = ON"])
    db.pragma(setting);
  const done = Number(db.pragma("user_version", { simple: true }));
  db.transaction(() => {
    for (const step of steps.slice(done)) db.exec(step);
    db.pragma(`user_version = ${steps.length}`);
  })();
  return db;
}
