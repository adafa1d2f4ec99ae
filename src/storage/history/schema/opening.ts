import { orNone } from "#core/or-none.ts";
import { closed, type Database, type Databases } from "#platform/database.ts";
import { isFullDisk } from "#platform/platform.ts";
import { isDamage, type Report } from "../report.ts";
import { bringUp, SchemaFromFuture, schemaVersion } from "./schema.ts";

/** A database consists of several files. What happens to one happens to all. */
const parts = ["", "-wal", "-shm", "-journal"];

/** How the opening went. */
export interface Opening {
  open: boolean;
  path: string;
  /** The file was there before. */
  existed: boolean;
  /** It couldn't be read with this key, so it was set aside and a new one begun. */
  reset: boolean;
  /** The disk is full. */
  isCramped?: boolean;
  error?: string;
  /** A newer Velmura wrote the file. It's left as it is, and closed. */
  futureVersion?: number;
}

/**
 * Opens or creates a history. A damaged one is set aside. Other errors may be temporary, so they leave the file
 * alone.
 */
export function openHistory(
  databases: Databases,
  name: string,
  key: string,
  now: number,
  report: Report,
): { db: Database; opening: Opening } {
  const path = `${databases.folder}/${name}`;
  // A power failure can leave an empty file.
  const existed = !!databases.size(name);
  const opening = { open: true, path, existed, reset: false };
  try {
    const db = openFile(databases, name, key, report);
    return { db, opening: { ...opening, isCramped: db.isCramped } };
  } catch (error) {
    const failed = { ...opening, error: error instanceof Error ? error.message : String(error) };
    if (error instanceof SchemaFromFuture) {
      failed.error = `db schema v${error.version} is newer than this build (v${schemaVersion})`;
      return { db: closed, opening: { ...failed, open: false, futureVersion: error.version } };
    }
    if (isDamage(error) && setAside(databases, name, now)) {
      return { db: openFile(databases, name, key, report), opening: { ...failed, reset: true } };
    }
    return { db: closed, opening: { ...failed, open: false } };
  }
}

export function openFile(databases: Databases, name: string, key: string, report: Report): Database {
  try {
    return openOnce(databases, name, key, report);
  } catch (error) {
    if (!isDamage(error)) throw error;
    // When two processes create the file at once, one may see it as damaged until it reads the other's salt. So try
    // again.
    return openOnce(databases, name, key, report);
  }
}

function openOnce(databases: Databases, name: string, key: string, report: Report): Database {
  const db = databases.open(name, key);
  try {
    bringUp({ ...db, transaction: (work) => withKeptRoom(databases, db, work) }, report);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** On a full disk, an update gets the room that is kept for deleting: whoever can't open their chats can't make any. */
function withKeptRoom<T>(databases: Databases, db: Database, work: () => T): T {
  try {
    return db.transaction(work);
  } catch (error) {
    if (!isFullDisk(error)) throw error;
    databases.giveRoom();
    try {
      return db.transaction(work);
    } finally {
      orNone(() => db.bringUpToDate());
      databases.keepRoom();
    }
  }
}

/** False if not every file could be moved; those that were are then moved back. */
function setAside(databases: Databases, name: string, now: number): boolean {
  const moved: string[] = [];
  const aside = (file: string) => `${file}.aside.${now}`;
  try {
    // The side files go first: left without their main file, they would be discarded by the next opening.
    for (const part of parts.toReversed()) {
      const file = name + part;
      if (databases.size(file) === undefined) continue;
      databases.rename(file, aside(file));
      moved.push(file);
    }
    return true;
  } catch {
    for (const file of moved) databases.rename(aside(file), file);
    return false;
  }
}

export function historyBytes(databases: Databases, name: string): number {
  return parts.reduce((sum, part) => sum + (databases.size(name + part) ?? 0), 0);
}
