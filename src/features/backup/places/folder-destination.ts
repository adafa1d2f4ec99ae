import { type BackupFolder, type BackupFolders, PlatformError } from "#platform/platform.ts";
import type { Permit } from "../chains/deletion.ts";
import { BackupNames } from "./backup-names.ts";
import {
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "./destination.ts";

const gone = "That folder is not there any more, or Velmura may not write to it. Choose it again.";

/** Keeps backups in a folder of the user's, whether or not another program carries them on to a cloud. */
export class FolderDestination implements BackupDestination {
  readonly canList = true;

  constructor(
    private readonly folders: BackupFolders,
    readonly kind: string,
    private readonly folder: BackupFolder,
  ) {}

  async check(): Promise<void> {
    await this.#make();
    await this.#orSay("Velmura may not write to that folder. Choose another.", () =>
      this.folders.tryWriting(this.folder),
    );
  }

  async list(): Promise<RemoteBackup[]> {
    const files = await this.#orSay("Velmura could not read that folder. Choose it again.", () =>
      this.folders.list(this.folder),
    );
    const backups = files.map(({ name, size, modifiedAt }) => ({ name, size, created: modifiedAt }));
    return BackupNames.newestFirst(backups.filter(({ name, size }) => BackupNames.isOurs(name) && size > 0));
  }

  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    await this.#make();
    await this.#orSay("Velmura could not write to that folder. Choose it again.", () =>
      this.folders.store(path, this.folder, name, onProgress),
    );
  }

  async download({ name }: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    try {
      await this.folders.fetch(this.folder, name, path, onProgress);
    } catch (error) {
      if (!(error instanceof PlatformError && error.code === "missing")) throw error;
      throw new BackupDestError("not_found", "That backup is not in the folder any more.");
    }
  }

  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    if (BackupNames.isOurs(name)) await this.folders.remove(this.folder, name);
  }

  #make(): Promise<void> {
    return this.#orSay(gone, () => this.folders.make(this.folder));
  }

  /** The computer's own refusals in words for the user. Any other failure is a fault of ours, and stays what it is. */
  async #orSay<Result>(message: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof PlatformError)) throw error;
      if (error.code === "full")
        throw new BackupDestError("space", "There is not enough space in that folder’s drive.");
      if (error.code === "outside") throw new BackupDestError("config", gone);
      if (error.code === "gone" || error.code === "aborted") throw error;
      throw new BackupDestError("config", message);
    }
  }
}
