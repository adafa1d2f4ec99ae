import { createHmac, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import * as fs from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { day, minute } from "#core/durations.ts";
import { backupName } from "../../backup-name.ts";
import {
  type BackupFolder,
  type BackupFolders,
  type FileFacts,
  PlatformError,
  type StoreOptions,
  type SyncedFolder,
  type UserFolder,
} from "../../platform.ts";
import type { Desktop } from "../desktop/desktop.ts";
import { platformError } from "../errors.ts";
import type { NodeExports } from "./exports.ts";
import { keepNames, type NodeFiles } from "./files.ts";
import { rename } from "./rename.ts";

const pieceSize = 1 << 20;
const writeTest = ".velmura-write-test";
/** After so long, a half written backup was left behind by a crash, and isn't another computer's that is still at it. */
const abandonedAfter = day;
/** How long a backup may take to come down from iCloud. */
const longestDescent = 30 * minute;
const lookEvery = 2000;

type OnCopied = (done: number, total: number) => void;

export class NodeBackupFolders implements BackupFolders {
  readonly #running = new Set<Promise<unknown>>();
  readonly #end = new AbortController();

  constructor(
    private readonly files: NodeFiles,
    private readonly desktop: Desktop,
    private readonly exports: NodeExports,
    /** Makes passes that nobody else can make. */
    private readonly key: Uint8Array,
  ) {}

  async synced(): Promise<SyncedFolder[]> {
    const found = await this.desktop.syncedFolders();
    return Promise.all(
      found.map(async ({ app, folder }) => ({
        app,
        ...(await this.#withPass(join(folder, "Velmura Backups"))),
      })),
    );
  }

  async passFor(folder: UserFolder): Promise<BackupFolder> {
    return this.#withPass(await this.exports.pathOf(folder));
  }

  make(folder: BackupFolder, { parents }: { parents: boolean }): Promise<void> {
    return this.#in(folder, async (path) => {
      if (!parents) await fs.access(dirname(path));
      // Windows refuses this for a whole drive, which is there.
      if (!(await isThere(path))) await fs.mkdir(path, { recursive: true });
    });
  }

  tryWriting(folder: BackupFolder): Promise<void> {
    return this.#in(folder, async (path) => {
      const place = join(path, writeTest);
      await fs.rm(place, { force: true });
      const file = await fs.open(place, "wx");
      try {
        await file.writeFile("ok");
        await file.sync();
      } finally {
        await file.close();
        await fs.rm(place, { force: true });
      }
    });
  }

  list(folder: BackupFolder): Promise<FileFacts[]> {
    return this.#in(folder, async (path) => {
      const names = await fs.readdir(path).catch((error: NodeJS.ErrnoException) => {
        if (error.code === "ENOENT") return [];
        throw error;
      });
      const facts = names.filter((name) => backupName.test(name)).map((name) => factsOf(path, name));
      const there = (await Promise.all(facts)).filter((one) => one !== undefined);
      const inICloud = names.flatMap((name) => /^\.(.+)\.icloud$/.exec(name)?.[1] ?? []);
      const missing = inICloud.filter(
        (name) => backupName.test(name) && !there.some((one) => one.name === name),
      );
      return [...there, ...missing.map((name) => ({ name, kind: "file", size: 0, modifiedAt: 0 }) as const)];
    });
  }

  store(
    from: string,
    folder: BackupFolder,
    name: string,
    { onProgress, own = [] }: StoreOptions = {},
  ): Promise<void> {
    return this.#in(folder, async (path) => {
      const place = placeOf(path, name);
      const part = join(path, `.${name}.part`);
      await removeAbandoned(path, own);
      // Removed first, and created anew, so that no link is followed.
      await fs.rm(part, { force: true });
      try {
        const source = this.files.place(from);
        const isLinked = await link(source, part, onProgress);
        if (!isLinked) await expectRoom(path, source);
        const target = await fs.open(part, isLinked ? "r+" : "wx");
        try {
          if (!isLinked) await this.#copy(source, target, onProgress);
          await target.sync();
        } finally {
          await target.close();
        }
        await rename(part, place);
        await keepNames(path);
      } catch (error) {
        await fs.rm(part, { force: true }).catch(() => {});
        throw error;
      }
    });
  }

  fetch(folder: BackupFolder, name: string, to: string, onProgress?: OnCopied): Promise<void> {
    return this.#in(folder, async (path) => {
      const source = placeOf(path, name);
      const place = this.files.place(to);
      await this.#bringDown(source);
      await fs.rm(place, { force: true });
      if (await link(await fs.realpath(source), place, onProgress)) return;
      const { late } = this.files;
      const tooLate = () => once(late, "abort").then(() => late.throwIfAborted());
      const copy = (target: fs.FileHandle) =>
        Promise.race([this.#copy(source, target, onProgress), tooLate()]);
      await this.files.replace(to, copy, { fleeting: true });
    });
  }

  readStart(folder: BackupFolder, name: string, length: number): Promise<Uint8Array> {
    return this.#in(folder, async (path) => {
      const file = await fs.open(placeOf(path, name), "r");
      try {
        const { buffer, bytesRead } = await file.read(new Uint8Array(length), 0, length, 0);
        return buffer.subarray(0, bytesRead);
      } finally {
        await file.close();
      }
    });
  }

  remove(folder: BackupFolder, name: string): Promise<void> {
    return this.#in(folder, async (path) => {
      const place = placeOf(path, name);
      for (const one of [place, placeholderOf(place)]) await fs.rm(one, { force: true });
    });
  }

  /** Ends what is being copied. What is half written goes again. */
  async stop(): Promise<void> {
    this.#end.abort();
    await Promise.allSettled(this.#running);
  }

  /** A Mac that needs room keeps a file in iCloud alone, and leaves a placeholder. */
  async #bringDown(place: string): Promise<void> {
    if ((await isThere(place)) || !(await isThere(placeholderOf(place)))) return;
    await this.desktop.bringDown(place);
    for (const start = Date.now(); !(await isThere(place)); ) {
      if (Date.now() - start > longestDescent) throw new PlatformError("timeout", "it hasn't come down");
      await sleep(lookEvery, undefined, { signal: this.#end.signal });
    }
  }

  async #copy(from: string, target: fs.FileHandle, onProgress?: OnCopied): Promise<void> {
    const source = await fs.open(from, "r");
    try {
      const { size } = await source.stat();
      let done = 0;
      const { signal } = this.#end;
      for await (const piece of source.createReadStream({ highWaterMark: pieceSize, signal })) {
        await target.writeFile(piece);
        done += piece.length;
        onProgress?.(done, size);
      }
    } finally {
      await source.close();
    }
  }

  async #in<Result>(folder: BackupFolder, work: (path: string) => Promise<Result>): Promise<Result> {
    if (this.#end.signal.aborted) throw new PlatformError("gone", "this machine is no longer open");
    if (!(await this.#isAllowed(folder)))
      throw new PlatformError("outside", "the user hasn't chosen this folder, or its drive isn't mounted");
    const running = work(folder.path);
    this.#running.add(running);
    try {
      return await running;
    } catch (error) {
      // Node's own text names the folder, and would carry that into the log.
      const cause = (error as { code?: string }).code;
      throw new PlatformError(platformError(error).code, `a folder for backups: ${cause}`);
    } finally {
      this.#running.delete(running);
    }
  }

  async #withPass(path: string): Promise<Required<BackupFolder>> {
    const [drive = ""] = await drivesAt(path);
    return { path, pass: this.#sign(path, drive).toString("hex") };
  }

  async #isAllowed({ path, pass = "" }: BackupFolder): Promise<boolean> {
    const given = Buffer.from(pass, "hex");
    const signed = (await drivesAt(path)).map((drive) => this.#sign(path, drive));
    return signed.some((right) => given.length === right.length && timingSafeEqual(given, right));
  }

  /** With the drive, since a folder at which it isn't mounted is there all the same, on the computer's own disk. */
  #sign(path: string, drive: string): Buffer {
    return createHmac("sha256", this.key)
      .update(`velmura/backup-folder/1|${JSON.stringify([path, drive])}`)
      .digest();
  }
}

/** Where the drives are mounted that a folder lies below, the nearest first. One that isn't there will lie on that of its parent. */
async function drivesAt(path: string): Promise<string[]> {
  const folder = await fs.realpath(path).catch(() => undefined);
  if (folder === undefined) return dirname(path) === path ? [path] : drivesAt(dirname(path));
  const drives: string[] = [];
  for (let at = folder; ; at = dirname(at)) {
    const above = dirname(at);
    if (above === at) return [...drives, at];
    if ((await fs.stat(at)).dev !== (await fs.stat(above)).dev) drives.push(at);
  }
}

function isThere(path: string): Promise<boolean> {
  return fs.stat(path).then(
    () => true,
    () => false,
  );
}

/**
 * Fails where a backup wouldn't fit: it would first fill a drive that has to stay usable. Some drives don't tell how much room they have, and
 * say 0.
 */
async function expectRoom(folder: string, file: string): Promise<void> {
  const [{ bavail, bsize }, { size }] = await Promise.all([fs.statfs(folder), fs.stat(file)]);
  if (bavail > 0 && bavail * bsize < size) throw new PlatformError("full", "no room for this file");
}

function placeholderOf(place: string): string {
  return join(dirname(place), `.${basename(place)}.icloud`);
}

function placeOf(folder: string, name: string): string {
  if (!backupName.test(name)) throw new PlatformError("outside", "not the name of a backup");
  return join(folder, name);
}

/**
 * Gives a file a second name, which on the same disk saves a copy of what may be gigabytes. Neither side ever writes into a
 * finished backup. False where that can't be done. Clouds on Windows and macOS take what a file holds off the disk to make room, so
 * another place would lose it too, and they refuse a file that has several names.
 */
async function link(from: string, to: string, onProgress?: OnCopied): Promise<boolean> {
  if (process.platform !== "linux") return false;
  const { size } = await fs.stat(from);
  try {
    await fs.link(from, to);
  } catch {
    return false;
  }
  onProgress?.(size, size);
  return true;
}

/** Where a link leads counts, and nothing for a folder or a link to nothing. */
async function factsOf(folder: string, name: string): Promise<FileFacts | undefined> {
  const found = await fs.stat(join(folder, name)).catch(() => undefined);
  if (!found?.isFile()) return undefined;
  return { name, kind: "file", size: found.size, modifiedAt: Math.floor(found.mtimeMs) };
}

async function removeAbandoned(folder: string, own: readonly string[]): Promise<void> {
  for (const name of await fs.readdir(folder)) {
    const [, whole = ""] = /^\.(.+)\.part$/.exec(name) ?? [];
    if (!backupName.test(whole)) continue;
    const place = join(folder, name);
    const found = await fs.lstat(place).catch(() => undefined);
    const isOwn = own.some((chain) => whole.endsWith(`-${chain}.velmura`));
    if (found && (isOwn || found.mtimeMs < Date.now() - abandonedAfter)) await fs.rm(place, { force: true });
  }
}
