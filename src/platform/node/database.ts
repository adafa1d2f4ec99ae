import { chmodSync, lstatSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import type { Database, Databases, SqlValue } from "../database.ts";
import { PlatformError } from "../platform.ts";
import { giveRoom, keepRoom } from "./files/disk-room.ts";
import { renameSync } from "./files/rename.ts";

/** How long a write waits for another process that has the file open. */
const busyMs = 10_000;

/** Encrypted files in the format of SQLCipher 4. */
export function databasesIn(folder: string): Databases {
  const path = (name: string) => join(folder, name);
  return {
    folder,
    open: (name, key) => withErrorCodes(() => openDatabase(path(name), key)),
    size: (name) => statSync(path(name), { throwIfNoEntry: false })?.size,
    rename: (name, to) => renameSync(path(name), path(to)),
    remove(name) {
      for (const part of ["", "-wal", "-shm", "-journal"]) rmSync(path(name + part), { force: true });
    },
    keepRoom: () => keepRoom(folder),
    giveRoom: () => giveRoom(folder),
  };
}

function openDatabase(path: string, key: string): Database {
  if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw new PlatformError("outside", `a database can't be a symbolic link: ${path}`);
  }
  try {
    return openOnce(path, key, false);
  } catch (error) {
    // SQLite makes a small file beside it, for others who have the same one open. Alone, it needs none.
    if (codeOf(error) !== "SQLITE_IOERR_SHMSIZE") throw error;
    return openOnce(path, key, true);
  }
}

function openOnce(path: string, key: string, isCramped: boolean): Database {
  const db = new Sqlite(path, { timeout: busyMs });
  try {
    keepPrivate(path);
    db.pragma("cipher = 'sqlcipher'");
    db.pragma("legacy = 4");
    db.key(Buffer.from(key));
    // Before anything reads the file.
    if (isCramped) db.pragma("locking_mode = EXCLUSIVE");
    db.pragma("synchronous = FULL");
    // Without it, macOS leaves what is synced in the cache of the drive, and a power cut takes it or damages the file.
    db.pragma("fullfsync = ON");
    // SQLite's temporary files, as for sorting, wouldn't be encrypted.
    db.pragma("temp_store = MEMORY");
    // The first read of the file. It fails when the key is wrong.
    db.pragma("user_version");
  } catch (error) {
    db.close();
    throw error;
  }
  let isShared = !isCramped;
  const statements = new Map<string, Sqlite.Statement<unknown[]>>();
  const prepared = (sql: string, kind = "") => {
    const known = statements.get(kind + sql);
    if (known) return known;
    const statement = db.prepare<unknown[]>(sql);
    statements.set(kind + sql, statement);
    return statement;
  };
  return {
    isCramped,
    run: (sql, ...values) =>
      withErrorCodes(() => {
        const { changes, lastInsertRowid } = prepared(sql).run(...values);
        return { changes, lastId: Number(lastInsertRowid) };
      }),
    get: <Row>(sql: string, ...values: SqlValue[]) =>
      withErrorCodes(() => prepared(sql).get(...values) as Row | undefined),
    all: <Row>(sql: string, ...values: SqlValue[]) =>
      withErrorCodes(() => prepared(sql).all(...values) as Row[]),
    lists: (sql, ...values) =>
      withErrorCodes(
        () =>
          prepared(sql, "lists: ")
            .raw()
            .all(...values) as unknown as SqlValue[][],
      ),
    walk: (sql, values, take) =>
      withErrorCodes(() => {
        const rows = prepared(sql, "lists: ").raw();
        for (const row of rows.iterate(...values)) if (!take(row as unknown as SqlValue[])) break;
      }),
    transaction: (work) => withErrorCodes(() => db.transaction(work).immediate()),
    snapshot: (work) => withErrorCodes(() => db.transaction(work).deferred()),
    bringUpToDate: () =>
      withErrorCodes(() => {
        db.pragma("busy_timeout = 0");
        try {
          return db.pragma("wal_checkpoint(TRUNCATE)", { simple: true }) === 0;
        } finally {
          db.pragma(`busy_timeout = ${busyMs}`);
        }
      }),
    share() {
      if (isShared) return true;
      try {
        // The database keeps its way of locking until it has left this journal.
        for (const step of [
          "journal_mode = DELETE",
          "locking_mode = NORMAL",
          "journal_mode = WAL",
          "user_version",
        ])
          db.pragma(step);
        isShared = true;
      } catch {
        for (const step of ["locking_mode = EXCLUSIVE", "journal_mode = WAL"]) db.pragma(step);
      }
      return isShared;
    },
    close: () => void db.close(),
  };
}

/** SQLite makes a file that everybody can read, and gives its journals the mode of that file. */
function keepPrivate(path: string): void {
  try {
    chmodSync(path, 0o600);
  } catch (error) {
    // Some file systems, such as FAT, have no modes.
    if (!["EPERM", "ENOTSUP"].includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
  }
}

function codeOf(error: unknown): string {
  return error instanceof Sqlite.SqliteError ? error.code : "";
}

/** Tells a file that can't be read from whatever may pass, such as another process that has it locked. */
function withErrorCodes<T>(work: () => T): T {
  try {
    return work();
  } catch (error) {
    const code = codeOf(error);
    if (/^SQLITE_(NOTADB|CORRUPT)/.test(code)) throw new PlatformError("damaged", String(error));
    if (code === "SQLITE_FULL") throw new PlatformError("full", "the disk is full");
    throw error;
  }
}
