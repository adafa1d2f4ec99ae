import { randomUUID } from "node:crypto";
import { lstatSync, realpathSync } from "node:fs";
import * as fs from "node:fs/promises";
import { basename, dirname, resolve, sep } from "node:path";
import { Serial } from "#core/serial.ts";
import {
  type ChosenFile,
  type CopyWatch,
  type FileFacts,
  type Files,
  type OpenFile,
  type OpenHow,
  PlatformError,
} from "../../platform.ts";
import { platformError } from "../errors.ts";
import { freeBytes, giveRoom, keepRoom } from "./disk-room.ts";
import { rename } from "./rename.ts";

/** The files of one data folder. Whatever lies outside it can't be named. */
export class NodeFiles implements Files {
  readonly documents: string;
  readonly support: string;
  readonly root: string;
  /**
   * Files are written here and moved into place once complete. What a crash leaves here is removed at the next start.
   */
  readonly unfinished: string;
  #running = new Set<Promise<unknown>>();
  #stopped = false;
  #appends = new Serial();
  #late = new AbortController();

  constructor(
    folder: string,
    private readonly linked: (path: string, contentType: string) => string = noWindow,
  ) {
    this.root = resolve(folder);
    this.documents = posix(resolve(folder, "documents"));
    this.support = posix(resolve(folder, "support"));
    this.unfinished = resolve(folder, "unfinished");
  }

  async prepare(): Promise<void> {
    await fs.rm(this.unfinished, { recursive: true, force: true, maxRetries: 3 });
    await fs.mkdir(this.unfinished, { recursive: true, mode: 0o700 });
    await fs.mkdir(this.documents, { recursive: true, mode: 0o700 });
    await fs.mkdir(this.support, { recursive: true, mode: 0o700 });
  }

  /** Where a path leads. Refused when that is outside the folder, by its name or through a symbolic link. */
  place(path: string): string {
    const place = resolve(path);
    if (!inside(this.root, place) || !inside(withoutLinks(this.root), withoutLinks(place))) {
      throw new PlatformError("outside", `outside Velmura's folder: ${path}`);
    }
    return place;
  }

  read(path: string): Promise<Uint8Array> {
    return this.#at(path, async (place) => plain(await fs.readFile(place)));
  }

  write(path: string, data: Uint8Array, how: { exclusive?: boolean } = {}): Promise<void> {
    return this.replace(path, (file) => file.writeFile(data), how);
  }

  /** Fills a new file, and puts it in place once it is whole and on disk. A fleeting one needn't outlive a crash. */
  replace<T>(
    path: string,
    fill: (file: fs.FileHandle) => Promise<T>,
    how: { exclusive?: boolean; fleeting?: boolean } = {},
  ): Promise<T> {
    return this.#at(path, async (place) => {
      const fresh = resolve(this.unfinished, randomUUID());
      try {
        const file = await fs.open(fresh, "wx+", 0o600);
        let result: T;
        try {
          result = await fill(file);
          if (!how.fleeting) await file.sync();
        } finally {
          await file.close();
        }
        if (how.exclusive) await fs.link(fresh, place);
        else await rename(fresh, place);
        if (!how.fleeting) await keepNames(dirname(place));
        return result;
      } finally {
        await fs.rm(fresh, { force: true });
      }
    });
  }

  copyIn(path: string, { content }: ChosenFile, how?: CopyWatch): Promise<void> {
    return this.fill(path, content.stream(), how);
  }

  /** Writes in place, so that a file which is removed meanwhile stays removed. */
  fill(path: string, pieces: AsyncIterable<Uint8Array>, { onCopied, signal }: CopyWatch = {}): Promise<void> {
    return this.#at(path, async (place) => {
      const file = await fs.open(place, "r+");
      try {
        let copied = 0;
        for await (const piece of pieces) {
          signal?.throwIfAborted();
          await file.writeFile(piece);
          copied += piece.length;
          onCopied?.(copied);
        }
      } finally {
        await file.close();
      }
    });
  }

  append(path: string, data: Uint8Array): Promise<void> {
    return this.#at(path, (place) => this.#appends.run(() => appendWhole(place, data)));
  }

  open(path: string, how: OpenHow): Promise<NodeOpenFile> {
    return this.#at(path, async (place) => {
      const file = await fs.open(place, { read: "r", write: "w+", create: "wx+", change: "r+" }[how], 0o600);
      return new NodeOpenFile(file, (await file.stat()).size);
    });
  }

  list(folder: string): Promise<FileFacts[]> {
    return this.#at(folder, async (place) => {
      const facts = await Promise.all((await fs.readdir(place)).map((name) => factsOf(resolve(place, name))));
      return facts.filter((one) => one !== undefined);
    });
  }

  stat(path: string): Promise<FileFacts | undefined> {
    return this.#at(path, factsOf);
  }

  freeBytes(): Promise<number> {
    return this.#at(this.root, async (place) => freeBytes(await fs.statfs(place)));
  }

  async lendRoom(work: () => Promise<void>): Promise<void> {
    giveRoom(this.support);
    try {
      await work();
    } finally {
      keepRoom(this.support);
    }
  }

  rename(from: string, to: string): Promise<void> {
    return this.#at(from, async (place) => {
      const target = this.place(to);
      await rename(place, target);
      await keepNames(dirname(target));
    });
  }

  makeFolder(path: string): Promise<void> {
    return this.#at(path, async (place) => {
      await fs.mkdir(place, { recursive: true, mode: 0o700 });
    });
  }

  remove(path: string): Promise<void> {
    const place = resolve(path);
    // Only the folder around it has to be ours: a symbolic link is removed itself, wherever it points.
    return this.#at(dirname(place), () =>
      // Something may still be written into a folder while it goes.
      fs.rm(place, { recursive: true, force: true, maxRetries: 3 }),
    );
  }

  async addressOf(path: string, contentType: string): Promise<string> {
    return this.linked(this.place(path), contentType);
  }

  /** Aborts when `stop` has waited too long, so that a stream which is filling a file can't hold it up. */
  get late(): AbortSignal {
    return this.#late.signal;
  }

  /** Takes no more work, and waits for what was begun. */
  async stop(): Promise<void> {
    this.#stopped = true;
    const late = setTimeout(() => this.#late.abort(), 3000);
    await Promise.allSettled(this.#running);
    clearTimeout(late);
  }

  async #at<T>(path: string, work: (place: string) => Promise<T>): Promise<T> {
    if (this.#stopped) throw new PlatformError("gone", `no longer open: ${path}`);
    const running = (async () => work(this.place(path)))();
    this.#running.add(running);
    try {
      return await running;
    } catch (error) {
      throw platformError(error, path);
    } finally {
      this.#running.delete(running);
    }
  }
}

/** Undoes a partial append, since half a record would corrupt the next one. */
async function appendWhole(place: string, data: Uint8Array): Promise<void> {
  const file = await fs.open(place, "a", 0o600);
  const { size } = await file.stat();
  try {
    await file.writeFile(data);
    await file.datasync();
  } catch (error) {
    // Windows cuts nothing off a file that is open for appending.
    await fs.truncate(place, size);
    throw error;
  } finally {
    await file.close();
  }
}

export class NodeOpenFile implements OpenFile {
  constructor(
    readonly file: fs.FileHandle,
    readonly size: number,
  ) {}

  async read(from: number, length: number): Promise<Uint8Array> {
    const bytes = new Uint8Array(length);
    let filled = 0;
    while (filled < length) {
      const { bytesRead } = await this.file.read(bytes, filled, length - filled, from + filled).catch(fail);
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    return bytes.subarray(0, filled);
  }

  async write(from: number, data: Uint8Array): Promise<void> {
    for (let done = 0; done < data.length; ) {
      const { bytesWritten } = await this.file.write(data, done, data.length - done, from + done).catch(fail);
      done += bytesWritten;
    }
  }

  /** Drops what lies behind this length. */
  cut(length: number): Promise<void> {
    return this.file.truncate(length).catch(fail);
  }

  flush(): Promise<void> {
    return this.file.sync().catch(fail);
  }

  close(): Promise<void> {
    return this.file.close();
  }
}

function fail(error: unknown): never {
  throw platformError(error);
}

async function factsOf(place: string): Promise<FileFacts | undefined> {
  const found = await fs.lstat(place).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return undefined;
    throw error;
  });
  return (
    found && {
      name: place.slice(place.lastIndexOf(sep) + 1),
      kind: found.isDirectory() ? "folder" : "file",
      size: found.size,
      modifiedAt: Math.floor(found.mtimeMs),
    }
  );
}

/** Syncs a folder: a new or renamed file survives a crash only after that. Windows needs no such call. */
export async function keepNames(folder: string): Promise<void> {
  if (process.platform === "win32") return;
  const handle = await fs.open(folder, "r");
  try {
    await handle.sync();
  } catch (error) {
    // Some file systems can't, such as the shared folders of a virtual machine.
    if (!["EINVAL", "ENOTSUP"].includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
  } finally {
    await handle.close();
  }
}

/**
 * The path with its symbolic links resolved, also when its end doesn't exist yet. Synchronous, so that calls start
 * their work in the order in which they were made.
 */
function withoutLinks(place: string): string {
  try {
    return realpathSync.native(place);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT" || dirname(place) === place) throw error;
  }
  // Writing through a link to nothing would create its target.
  if (lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw new PlatformError("outside", `a symbolic link to nothing: ${place}`);
  }
  return resolve(withoutLinks(dirname(place)), basename(place));
}

function inside(root: string, path: string): boolean {
  return path === root || path.startsWith(root + sep);
}

function noWindow(): never {
  throw new PlatformError("not-available", "there is no window");
}

/** A plain view of the bytes. A `Buffer` behaves differently: its `slice` makes no copy. */
function plain(buffer: Buffer): Uint8Array {
  return new Uint8Array(buffer.buffer, buffer.byteOffset, buffer.byteLength);
}

function posix(path: string): string {
  return path.split(sep).join("/");
}
