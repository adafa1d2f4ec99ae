import * as fs from "node:fs/promises";
import { join } from "node:path";
import { type Exports, PlatformError, type UserFolder, usualFolders } from "../../platform.ts";
import { numberedName, savedName } from "../../saved-name.ts";
import type { Desktop } from "../desktop/desktop.ts";
import { platformError } from "../errors.ts";
import type { NodeFiles } from "./files.ts";

const pieceSize = 1 << 20;

export class NodeExports implements Exports {
  /** Nothing is written into any other folder, but for the usual ones. */
  readonly #chosen = new Set<string>();
  /** What was saved for the user. Nothing else of theirs is shown to them. */
  readonly #saved = new Set<string>();
  readonly #saving = new Set<Promise<unknown>>();
  /** The plain copies that other programs were given. A window that is closed can't delete them any more. */
  readonly #lent = new Set<string>();
  readonly #end = new AbortController();

  constructor(
    private readonly files: NodeFiles,
    private readonly desktop: Desktop,
  ) {}

  async chooseFolder(signal?: AbortSignal): Promise<UserFolder | undefined> {
    const ended = this.#end.signal;
    const chosen = await this.desktop.chooseFolder(signal ? AbortSignal.any([signal, ended]) : ended);
    if (chosen === undefined) return undefined;
    this.#chosen.add(chosen);
    return { chosen };
  }

  async save(path: string, folder: UserFolder, name: string): Promise<string> {
    const saving = this.#save(path, folder, name);
    this.#saving.add(saving);
    try {
      const place = await saving;
      this.#saved.add(place);
      return place;
    } catch (error) {
      // Node's own text names the file, and would carry that into the log.
      throw new PlatformError(platformError(error).code, `not saved: ${(error as { code?: string }).code}`);
    } finally {
      this.#saving.delete(saving);
    }
  }

  async open(path: string): Promise<boolean> {
    return this.desktop.open(await this.#lend(path));
  }

  openersOf(type: string): ReturnType<Exports["openersOf"]> {
    return this.desktop.openersOf(type);
  }

  async openWith(path: string, opener?: string): Promise<boolean> {
    return this.desktop.openWith(await this.#lend(path), opener);
  }

  async reveal(saved: string): Promise<boolean> {
    if (!this.#saved.has(saved)) throw new PlatformError("outside", "this wasn't saved here");
    return this.desktop.reveal(saved);
  }

  /** Closes an open dialog, and takes back what is only half saved and what other programs were given. */
  async stop(): Promise<void> {
    this.#end.abort();
    await Promise.allSettled([...this.#saving, ...[...this.#lent].map((place) => fs.rm(place))]);
  }

  async #save(path: string, folder: UserFolder, wanted: string): Promise<string> {
    const name = savedName(wanted);
    if (!name) throw new PlatformError("outside", "a file needs a name");
    const source = await fs.open(this.#place(path), "r");
    try {
      const { file, target } = await createFree(await this.pathOf(folder), name);
      try {
        const { signal } = this.#end;
        for await (const piece of source.createReadStream({ highWaterMark: pieceSize, signal }))
          await file.writeFile(piece);
        await file.sync();
        await file.close();
        return target;
      } catch (error) {
        await file.close().catch(() => {});
        await fs.rm(target, { force: true });
        throw error;
      }
    } finally {
      await source.close();
    }
  }

  /** Refuses a folder that the user hasn't chosen. */
  async pathOf(folder: UserFolder): Promise<string> {
    if (typeof folder === "object" && this.#chosen.has(folder.chosen)) return folder.chosen;
    const usual = usualFolders.find((one) => one === folder);
    if (!usual) throw new PlatformError("outside", "the user hasn't chosen this folder");
    const path = await this.desktop.folderOf(usual);
    await fs.mkdir(path, { recursive: true });
    return path;
  }

  /** What somebody wrote into it would go with it. So other programs may only read it, and ask where to save. */
  async #lend(path: string): Promise<string> {
    const place = this.#place(path);
    this.#lent.add(place);
    // Where the disk has no such marks, it opens all the same.
    await fs.chmod(place, 0o400).catch(() => {});
    return place;
  }

  #place(path: string): string {
    if (this.#end.signal.aborted) throw new PlatformError("gone", "this machine is no longer open");
    return this.files.place(path);
  }
}

/** Creating it is the test of whether a name is free, so two saves can't take the same one, and no link is followed. */
async function createFree(folder: string, name: string): Promise<{ file: fs.FileHandle; target: string }> {
  for (let number = 0; ; number++) {
    const target = join(folder, numberedName(name, number));
    try {
      return { file: await fs.open(target, "wx"), target };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}
