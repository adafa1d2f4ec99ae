import { existsSync } from "node:fs";
import { join } from "node:path";
import type Sqlite from "better-sqlite3-multiple-ciphers";
import { openDatabase } from "../server/disk/database.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import { Unable } from "../server/unable.ts";

/** Everything that the board keeps. Only a report names accounts. */
const tables = `
-- Senders bind their proofs to this key. Without it, no earlier message could be verified.
CREATE TABLE abuse_key (secret BLOB NOT NULL) STRICT;

CREATE TABLE passes (
  digest BLOB PRIMARY KEY,
  uses INTEGER NOT NULL,
  until INTEGER NOT NULL
) STRICT, WITHOUT ROWID;

-- try: a digest of the post with the name that its sender gave it, by which a further try is known.
CREATE TABLE tickets (
  code TEXT NOT NULL UNIQUE,
  at INTEGER NOT NULL,
  category TEXT NOT NULL,
  title TEXT NOT NULL,
  body TEXT NOT NULL,
  build TEXT NOT NULL,
  log TEXT,
  try BLOB
) STRICT;
CREATE UNIQUE INDEX tickets_by_try ON tickets (try) WHERE try IS NOT NULL;

-- A reply goes with its ticket, also when that is deleted by hand.
CREATE TABLE replies (
  ticket TEXT NOT NULL,
  at INTEGER NOT NULL,
  text TEXT NOT NULL,
  PRIMARY KEY (ticket, at)
) STRICT, WITHOUT ROWID;
CREATE TRIGGER replies_of_deleted AFTER DELETE ON tickets BEGIN
  DELETE FROM replies WHERE ticket = OLD.code;
END;

-- Only the day is kept: the minute could be matched with the time at which a device was last seen.
CREATE TABLE reviews (
  day INTEGER NOT NULL,
  rating INTEGER NOT NULL,
  feedback TEXT NOT NULL,
  platform TEXT NOT NULL,
  build TEXT NOT NULL,
  try BLOB
) STRICT;
CREATE UNIQUE INDEX reviews_by_try ON reviews (try) WHERE try IS NOT NULL;

-- entries: a JSON list of \`ReportEntry\`.
CREATE TABLE reports (
  id TEXT NOT NULL UNIQUE,
  at INTEGER NOT NULL,
  reporter TEXT NOT NULL,
  about TEXT NOT NULL,
  reason TEXT NOT NULL,
  scope TEXT NOT NULL,
  entries TEXT NOT NULL
) STRICT;
`;

export type BoardFile = Sqlite.Database;

/** The board has a file of its own, since the relay's store holds no plain text. Writes are rare, so each is on disk when it returns. */
export function openBoardFile(folder: string): BoardFile {
  return openDatabase(boardFileIn(folder), [tables]);
}

/** For commands, also while the relay runs. */
export function withBoard<Result>(folder: string, work: (file: BoardFile) => Result): Result {
  if (!existsSync(boardFileIn(folder))) throw new Unable(`There is no board in ${folder}.`);
  const file = openBoardFile(folder);
  try {
    return work(file);
  } finally {
    file.close();
  }
}

/** Deletes old rows one by one, since a report may have many megabytes. */
export function* sweepBoard(file: BoardFile, which: string, before: number): Pieces {
  const drop = file.prepare(`DELETE FROM ${which} LIMIT 1`);
  while (drop.run(before).changes > 0) yield true;
}

export function boardFileIn(folder: string): string {
  return join(folder, "board.db");
}
