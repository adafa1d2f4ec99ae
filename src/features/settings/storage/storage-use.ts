import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { learnFolder } from "#features/help/learn/learn-folder.ts";
import { updatesFolder } from "#features/updates/machine.ts";
import { logError } from "#platform/log-error.ts";
import type { StorageFolder } from "#storage/velmura-storage.ts";

const folders: [label: string, folder: StorageFolder][] = [
  ["Media", "media"],
  ["Files", "files"],
  ["Profile pictures", "profile"],
  ["Temporary", "tmp"],
];

/** Tells what takes how much room on the disk, and makes some. */
export class StorageUse extends Family {
  /** Bytes, by what they are for. */
  async storageBreakdown(): Promise<Map<string, number>> {
    const { messageStore, storage } = this.app;
    const sizes = new Map([["Encrypted database", await messageStore.databaseBytes()]]);
    for (const [label, folder] of folders) sizes.set(label, await this.#sizeOf(storage.dirFor(folder)));
    return sizes;
  }

  /** Leaves what may still be in use. Gives how many bytes it has freed. */
  async clearTemporary(): Promise<number> {
    const { program, storage } = this.app;
    const { files } = program.platform;
    let freed = await storage.sweepTmpOlderThan(hour);
    for (const folder of [updatesFolder(files), learnFolder(files)]) freed += await this.#sweep(folder);
    this.app.log("db", "tmp_sweep", { freed });
    this.app.changed();
    return freed;
  }

  /** Gives how many bytes of downloads it has freed, also when an error stopped it. */
  async #sweep(folder: string): Promise<number> {
    const { clock, files, log } = this.app.program.platform;
    let freed = 0;
    try {
      for (const { kind, modifiedAt, name, size } of (await files.stat(folder))
        ? await files.list(folder)
        : []) {
        if (kind !== "file" || modifiedAt >= clock.now() - hour) continue;
        await files.remove(`${folder}/${name}`);
        freed += size;
      }
    } catch (error) {
      logError(log, "download_sweep", error);
    }
    return freed;
  }

  /** What can't be looked into counts as empty. */
  async #sizeOf(folder: string): Promise<number> {
    const entries = await this.app.program.platform.files.list(folder).catch(() => []);
    let size = 0;
    for (const entry of entries)
      size += entry.kind === "folder" ? await this.#sizeOf(`${folder}/${entry.name}`) : entry.size;
    return size;
  }
}
