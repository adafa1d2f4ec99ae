import { closed, type Database, type Databases } from "#platform/database.ts";
import { PlatformError } from "#platform/platform.ts";
import type { Report } from "./report.ts";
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
  error?: string;
  /** A newer Velmura wrote the file. It's left as it is, and closed. */
  futureVersion?: number;
}

/** Opens or begins a history. One that can't be read is set aside; whatever else is wrong may pass. */
export function openHistory(
  databases: Databases,
  name: string,
  key: string,
  now: number,
  report: Report,
): { db: Database; opening: Opening } {
  const path = `${databases.folder}/${name}`;
  const existed = databases.size(name) !== undefined;
  const opening = { open: true, path, existed, reset: false };
  try {
    return { db: openFile(databases, name, key, report), opening };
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
    // Of two who begin a file at once, one takes it for damaged until it has read the salt that the other gave it.
    return openOnce(databases, name, key, report);
  }
}

function isDamage(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "damaged";
}

function openOnce(databases: Databases, name: string, key: string, report: Report): Database {
  const db = databases.open(name, key);
  try {
    bringUp(db, report);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** False when not all of it could be moved; then it stands where it stood. */
function setAside(databases: Databases, name: string, now: number): boolean {
  const moved: string[] = [];
  const aside = (file: string) => `${file}.aside.${now}`;
  try {
    // What lies beside the file goes first: without the file, the next opening would throw it away.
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
