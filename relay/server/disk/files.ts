import {
  createReadStream,
  createWriteStream,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from "node:fs";
import { open, rm } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { day } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { Refusal } from "../requests/refusal.ts";
import { isFull } from "./database.ts";
import type { Store } from "./store.ts";

/** The next pieces come while the last ones are written, and are then written together. */
const mostUnwritten = 1 << 20;
/** Whoever doesn't read holds no more than this. */
const pieceSize = 256 << 10;
const unnamedLast = 7 * day;
/** Ends the names of files that no row names. Their times say since when. */
const unnamed = ".unnamed";

export interface KeptFile {
  readonly name: string;
  readonly size: number;
}

/** A part of the schema, for the table whose column `file` names the files of a folder. */
export function endedFilesOf(table: string): string {
  return `
-- What no row names any more, until it is deleted. Rows also go with others, and by the commands of whoever runs the relay.
CREATE TABLE ended_files (name TEXT PRIMARY KEY) STRICT, WITHOUT ROWID;
CREATE TRIGGER file_ended AFTER DELETE ON ${table} BEGIN
  INSERT OR IGNORE INTO ended_files VALUES (old.file);
END;
`;
}

/**
 * Bytes in a folder, under names that one table keeps. What no row names is deleted a week after the start that has noticed:
 * an older copy of that table may have been put back by mistake.
 */
export class Files {
  #clearing: Promise<void> | undefined;

  constructor(
    private readonly store: Store,
    private readonly table: string,
    readonly folder: string,
  ) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    for (const found of readdirSync(folder)) {
      // A damaged page in the table is to cost no more than the files that it names.
      orNone(() => this.#look(found));
    }
    this.clear();
  }

  /** Gives the name once all has come, and no power cut can take it. */
  async keep(bytes: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): Promise<KeptFile> {
    const name = b64u(randomBytes(15));
    const path = join(this.folder, name);
    const file = createWriteStream(path, { flags: "wx", mode: 0o600, highWaterMark: mostUnwritten });
    try {
      await pipeline(bytes, file);
      await synced(path);
      return { name, size: file.bytesWritten };
    } catch (error) {
      await rm(path, { force: true });
      throw isFull(error) ? new Refusal(507, "no_room") : error;
    }
  }

  /** Deletes those that no row has come to name. */
  async drop(files: readonly KeptFile[]): Promise<void> {
    for (const { name } of files)
      if (!this.#isNamed(name)) await rm(join(this.folder, name), { force: true });
  }

  async *read(name: string, from: number, to: number): AsyncGenerator<Uint8Array> {
    if (from >= to) return;
    const range = { start: from, end: to - 1, highWaterMark: pieceSize };
    try {
      yield* createReadStream(join(this.folder, name), range);
    } catch (error) {
      // The file was deleted meanwhile, or before an older copy of the database was put back.
      throw (error as NodeJS.ErrnoException).code === "ENOENT" ? new Refusal(404, "not_found") : error;
    }
  }

  /** Deletes the files of rows that are gone, once no fault can bring those back. */
  clear(): void {
    this.#clearing ??= this.#deleteEnded()
      // What couldn't be deleted is tried again with the next files, or at the next sweep.
      .catch(() => {})
      .finally(() => {
        this.#clearing = undefined;
      });
  }

  async stop(): Promise<void> {
    await this.#clearing;
  }

  async #deleteEnded(): Promise<void> {
    for (;;) {
      await this.store.onDisk();
      const ended = this.store.all<{ name: string }>("SELECT name FROM ended_files LIMIT 500");
      if (ended.length === 0) return;
      await this.store.onDisk();
      for (const { name } of ended) await rm(join(this.folder, name), { force: true });
      for (const { name } of ended) this.store.run("DELETE FROM ended_files WHERE name = ?", name);
    }
  }

  #look(found: string): void {
    const path = join(this.folder, found);
    const name = found.replace(unnamed, "");
    const isMarked = name !== found;
    if (this.#isNamed(name)) {
      if (isMarked) renameSync(path, join(this.folder, name));
    } else if (!isMarked) {
      const now = new Date();
      utimesSync(path, now, now);
      renameSync(path, path + unnamed);
    } else if (statSync(path).mtimeMs < Date.now() - unnamedLast) rmSync(path);
  }

  #isNamed(name: string): boolean {
    return this.store.get(`SELECT 1 FROM ${this.table} WHERE file = ?`, name) !== undefined;
  }
}

export async function synced(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
