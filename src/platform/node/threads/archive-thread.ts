/*
 * Runs inside a worker thread and answers archive jobs over the bridge, under the name "archives".
 * Jobs that concern a history go through `withHistory`, which gives them a database connection for
 * the length of the job; the others need the archive machine alone. The files, the databases and
 * the machine are made once, from the folder that the thread was started with, and are shared by
 * its jobs.
 */
import { copyWhole, readChain } from "#storage/archive/chain-state.ts";
import { openForeign } from "#storage/archive/foreign-archive.ts";
import { ArchiveRestore, readArchives } from "#storage/archive/restore-archive.ts";
import { ArchiveWriter } from "#storage/archive/write-archive.ts";
import { historyNames } from "#storage/history/names.ts";
import { writeDelta } from "#storage/sync/delta.ts";
import { manifestOf } from "#storage/sync/manifest.ts";
import type { Archives, HistoryFile } from "../../archives.ts";
import type { Database } from "../../database.ts";
import { PlatformError } from "../../platform.ts";
import { databasesIn } from "../database.ts";
import { NodeFiles } from "../files/files.ts";
import { archiveMachineIn } from "./archive-machine.ts";
import { insideThread } from "./thread.ts";

const { data, bridge } = insideThread<{ folder: string }>();
const files = new NodeFiles(data.folder);
const databases = databasesIn(files.support);
const machine = archiveMachineIn(files);

/** Of a manifest. */
const pieceSize = 1 << 18;

const archives: Archives = {
  write: (job) => withHistory(job.history, (db) => new ArchiveWriter(machine, db, job).write()),
  read: (job) => withHistory(job.history, (db) => readArchives(machine, db, job)),
  async manifest(job) {
    // The connection is closed again before the first piece goes out, so a slow receiver doesn't
    // hold it. Each piece is awaited before the next: 600,000 bytes arrive as 262,144, 262,144 and
    // 75,712, and an empty manifest leads to no call of `take`.
    const manifest = await withHistory(job.history, async (db) => manifestOf(machine, db, job));
    // Copies, since a part of an array would take all of it along.
    for (let at = 0; at < manifest.length; at += pieceSize)
      await job.take(manifest.slice(at, at + pieceSize));
  },
  writeDelta: (job) => withHistory(job.history, (db) => writeDelta(machine, db, job)),
  restore: (job) => withHistory(job.history, (db) => new ArchiveRestore(machine, db, job).restore()),
  chainIn: ({ key, state }) => readChain(machine, state, key),
  openForeign: (job) => openForeign(machine, job),
  keepState: ({ from, to }) => copyWhole(machine, from, to),
};
bridge.offer("archives", archives);

/** A connection of its own, so that the application's calls needn't wait for the work on a backup. */
async function withHistory<T>({ key, slot }: HistoryFile, work: (db: Database) => Promise<T>): Promise<T> {
  const { main } = historyNames(slot);
  // Opening would begin a new one.
  if (databases.size(main) === undefined) throw new PlatformError("missing", "there is no history");
  const db = databases.open(main, key);
  try {
    // Without `await`, `finally` would close the connection while the work still uses it.
    return await work(db);
  } finally {
    db.close();
  }
}
