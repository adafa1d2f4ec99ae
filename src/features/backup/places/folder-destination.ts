import {
  type BackupFolder,
  type BackupFolders,
  PlatformError,
  type PlatformErrorCode,
} from "#platform/platform.ts";
import type { Permit } from "../chains/deletion.ts";
import { BackupNames } from "./backup-names.ts";
import {
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "./destination.ts";

const gone = "That folder is not there any more, or Velmura may not write to it. Choose it again.";

const noICloud =
  "iCloud Drive is not available. Sign in to iCloud in Settings and turn on iCloud Drive (and Velmura under it).";

/** Why a backup that is only in iCloud can't be fetched, by what the machine says. */
const refusals = new Map<PlatformErrorCode, ConstructorParameters<typeof BackupDestError>>([
  ["not-available", ["unavailable", noICloud]],
  ["refused", ["network", "iCloud could not start bringing that backup down."]],
  ["timeout", ["network", "iCloud has not brought the backup down yet. Stay connected and try again."]],
]);

/** Keeps backups in a folder of the user's, whether or not another program carries them on to a cloud. */
export class FolderDestination implements BackupDestination {
  readonly canList = true;

  constructor(
    private readonly folders: BackupFolders,
    readonly kind: string,
    private readonly folder: BackupFolder,
    private readonly ownChains: ReadonlySet<string> = new Set(),
  ) {}

  async check(): Promise<void> {
    await this.#make();
    await this.#orSay("Velmura may not write to that folder. Choose another.", () =>
      this.folders.tryWriting(this.folder),
    );
  }

  /** Fails where the folder is out of reach, as on a drive that isn't plugged in: that doesn't mean that it has no backups. */
  async list(): Promise<RemoteBackup[]> {
    await this.#make();
    const files = await this.#orSay("Velmura could not read that folder. Choose it again.", () =>
      this.folders.list(this.folder),
    );
    const backups = files.flatMap(({ name, size, modifiedAt }) => {
      // What is only in iCloud has neither. Anything else without a byte was cut off.
      if (!BackupNames.isOurs(name) || (size === 0 && modifiedAt > 0)) return [];
      return { name, size, created: modifiedAt || BackupNames.timeOf(name) };
    });
    return BackupNames.newestFirst(backups);
  }

  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    await this.#make();
    await this.#orSay("Velmura could not write to that folder. Choose it again.", () =>
      this.folders.store(path, this.folder, name, { onProgress, own: [...this.ownChains] }),
    );
  }

  async download({ name, size }: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    try {
      await this.folders.fetch(this.folder, name, path, onProgress);
    } catch (error) {
      if (!(error instanceof PlatformError)) throw error;
      if (error.code === "missing")
        throw new BackupDestError("not_found", "That backup is not in the folder any more.");
      const refusal = size === 0 ? refusals.get(error.code) : undefined;
      throw refusal ? new BackupDestError(...refusal) : error;
    }
  }

  readStart({ name }: RemoteBackup, length: number): Promise<Uint8Array> {
    return this.folders.readStart(this.folder, name, length);
  }

  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    if (BackupNames.isOurs(name)) await this.folders.remove(this.folder, name);
  }

  /** Makes the folder for backups. One that the user has removed is made anew. */
  async #make(): Promise<void> {
    if (this.kind === "icloud_folder") {
      // Without iCloud Drive, a folder of its name would keep backups that reach no cloud.
      const synced = await this.folders.synced();
      if (!synced.some(({ app }) => app === "icloud")) throw new BackupDestError("unavailable", noICloud);
    }
    // A cloud's folder that has gone or moved isn't made anew.
    const parents = this.kind === "folder";
    return this.#orSay(gone, () => this.folders.make(this.folder, { parents }));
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
