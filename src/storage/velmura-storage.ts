import { hour } from "#core/durations.ts";
import { isMediaV2 } from "#crypto/media/media-key.ts";
import { logError } from "#platform/log-error.ts";
import { type FileFacts, isFullDisk, type Platform, PlatformError } from "#platform/platform.ts";
import { resolveMedia } from "./moved-paths.ts";
import { OpenedFiles } from "./opened-files.ts";

const folders = [
  "media",
  "files",
  "profile",
  "status",
  "diagnostics",
  "recordings",
  "transcripts",
  "shared",
  "contacts",
  "zidure",
  "drafts",
  "tmp",
  "backup",
] as const;
export type StorageFolder = (typeof folders)[number];

/** Anything larger is only ever opened into a file. */
const mostInMemory = 64 << 20;

/** File names may have 255 bytes, and a timestamp is put in front of this one. */
const longestName = 200;

/** How long a backup may take before its work files count as left behind. */
const backupPatience = 3 * hour;

/**
 * The files of one account. They lie on disk sealed, each with a key of its own; plain copies exist for as long as a
 * player or another program needs one. Like the key store it keeps its account, and writes nothing once it is closed.
 */
export class VelmuraStorage {
  readonly root: string;
  /** The keys of the user's own picture and of the photos of groups, by the names of their files. */
  readonly avatarKeys = new Map<string, string>();
  /** Why files couldn't be opened in this run; each reason is logged once. */
  readonly sealedReadFailures = new Set<string>();
  #opened = new OpenedFiles();
  /** The plain copies that nobody has disposed of yet, each with the sealed file whose deletion takes it along. */
  #copies = new Map<string, string | undefined>();
  /** The paths in "tmp" that somebody in this run still needs. */
  readonly #scratch = new Set<string>();
  #end = new AbortController();

  constructor(
    private readonly platform: Pick<Platform, "clock" | "files" | "jobs" | "log" | "seals">,
    private readonly slot: string,
  ) {
    this.root = `${platform.files.documents}/velmura${slot && `-${slot}`}`;
  }

  async init({ sweep = true } = {}): Promise<void> {
    try {
      await this.#makeFolders();
      if (sweep) await this.#sweepTmp();
    } catch (error) {
      logError(this.platform.log, "storage_init", error);
    }
  }

  dirFor(folder: StorageFolder): string {
    return `${this.root}/${folder}`;
  }

  /** Where early versions kept the media of the first account, in the clear. Nothing unless that folder is there. */
  async legacyMediaDir(): Promise<string | undefined> {
    const folder = `${this.platform.files.documents}/velmura_media`;
    return !this.slot && (await this.#factsOf(folder)) ? folder : undefined;
  }

  sealedBlobPath(folder: StorageFolder, name: string): string {
    return `${this.dirFor(folder)}/${safeName(name)}`;
  }

  async hasSealed(path: string | undefined): Promise<boolean> {
    return path ? (await this.#factsOf(path)) !== undefined : false;
  }

  /** The bytes as they lie on disk. */
  async readRaw(path: string): Promise<Uint8Array | undefined> {
    return this.platform.files.read(path).catch(() => undefined);
  }

  /** What is in a sealed file, or nothing. The bytes are shared: don't change them. */
  async readSealed(stored: string, key: string | undefined): Promise<Uint8Array | undefined> {
    if (!key) return this.#failed("no_key");
    const path = resolveMedia(stored, this);
    const known = this.#opened.get(path, key);
    if (known) return known;
    const { changes } = this.#opened;
    if (isMediaV2(key) && ((await this.#factsOf(path))?.size ?? 0) > mostInMemory)
      return this.#failed("v2_too_large_in_memory");
    const sealed = await this.readRaw(path);
    if (!sealed) return this.#failed((await this.hasSealed(path)) ? "read_io" : "missing");
    try {
      const plain = await this.platform.seals.open(sealed, key, { spent: true });
      if (changes === this.#opened.changes) this.#opened.put(path, key, plain);
      return plain;
    } catch {
      return this.#failed("open_fail");
    }
  }

  /** Puts the sealed bytes in the place of what the file held. */
  async writeSealedBlob(folder: StorageFolder, name: string, sealed: Uint8Array): Promise<string> {
    const path = this.sealedBlobPath(folder, name);
    await this.writeSealed(path, sealed);
    return path;
  }

  /** Writes sealed bytes to a path that `sealedBlobPath` gave. */
  async writeSealed(path: string, sealed: Uint8Array): Promise<void> {
    this.#mustBeOpen();
    await this.platform.files.write(path, sealed);
    this.evict(path);
  }

  async sealAndWrite(
    folder: StorageFolder,
    name: string,
    plain: Uint8Array,
  ): Promise<{ key: string; path: string }> {
    const { blob, keyB64 } = await this.platform.seals.seal(plain);
    return { key: keyB64, path: await this.writeSealedBlob(folder, name, blob) };
  }

  /**
   * A copy that players and other programs can read. Whoever asked for it disposes of it, or it goes with its file. One for a program
   * that never says when it is done `mayGo` after a while.
   */
  async tmpPlainCopy(
    path: string,
    key: string,
    name: string,
    { mayGo = false, outlivesFile = false } = {},
  ): Promise<string | undefined> {
    this.#mustBeOpen();
    const { jobs } = this.platform;
    const copy = await this.newScratchFile(name, { mayGo });
    const sealed = resolveMedia(path, this);
    const source = outlivesFile ? undefined : sealed;
    this.#copies.set(copy, source);
    try {
      await jobs.openFile({ sealed, plain: copy, key, signal: this.#end.signal });
      // The file may have been deleted, the account have ended, or the lock have closed, while it was read and written.
      const isDeleted = source !== undefined && !(await this.hasSealed(source));
      if (!isDeleted && this.#copies.has(copy) && !this.#end.signal.aborted) return copy;
      await this.disposeTmp(copy);
      return undefined;
    } catch (error) {
      await this.disposeTmp(copy);
      if (isFullDisk(error)) throw error;
      return this.#failed(isMediaV2(key) ? "v2_open_fail" : "open_fail");
    }
  }

  /**
   * The one way to a path in "tmp": a new, empty file whose name ends like this one, which may come from anybody.
   * Whoever asked disposes of it, and it stays until then, unless it `mayGo` after a while. Two of the same name may be asked for in
   * the same millisecond.
   */
  async newScratchFile(name: string, { mayGo = false } = {}): Promise<string> {
    this.#mustBeOpen();
    const { clock, files } = this.platform;
    for (let at = clock.now(); ; at++) {
      const path = `${this.dirFor("tmp")}/${at}_${safeName(name).slice(-longestName)}`;
      try {
        await (await files.open(path, "create")).close();
        if (!mayGo) this.#scratch.add(path);
        return path;
      } catch (error) {
        if (!(error instanceof PlatformError && error.code === "exists")) throw error;
      }
    }
  }

  async disposeTmp(path: string | undefined): Promise<void> {
    if (!path) return;
    this.#copies.delete(path);
    this.#scratch.delete(path);
    await this.platform.files.remove(path).catch(() => {});
  }

  /** For the lock: nothing that was opened stays in memory, and no plain copy on the disk. */
  async forgetPlain(): Promise<void> {
    this.#opened.clear();
    await Promise.all([...this.#copies.keys()].map((copy) => this.disposeTmp(copy)));
  }

  /** Deletes the file, its plain copies and the still picture that belongs to it. */
  async deleteSealed(stored: string | undefined): Promise<void> {
    if (!stored || this.#end.signal.aborted) return;
    const path = resolveMedia(stored, this);
    const remove = async (one: string) => {
      await this.platform.files.remove(one).catch(() => {});
      this.evict(one);
    };
    // The file first: whoever writes beside it looks afterwards whether it is still there.
    await remove(path);
    await Promise.all([posterPathFor(path), verdictPathFor(path)].map(remove));
    for (const [copy, source] of this.#copies) if (source === path) await this.disposeTmp(copy);
  }

  evict(path: string): void {
    this.#opened.evict(path);
  }

  avatarKeyFor(path: string): string | undefined {
    return this.avatarKeys.get(path.slice(path.lastIndexOf("/") + 1));
  }

  /** Spares what is in use, such as the film of a post that waits to be sent. Gives how many bytes it has freed. */
  async sweepTmpOlderThan(age: number): Promise<number> {
    const limit = this.platform.clock.now() - age;
    const folder = this.dirFor("tmp");
    return this.#deleteFrom(
      "tmp",
      ({ modifiedAt, name }) => modifiedAt <= limit && !this.#scratch.has(`${folder}/${name}`),
    );
  }

  /** Downloads that nobody has gone on with since: a kill may have come right after their message was deleted. */
  async sweepPartsOlderThan(age: number): Promise<number> {
    const limit = this.platform.clock.now() - age;
    const isLeft = ({ modifiedAt, name }: FileFacts) => modifiedAt <= limit && name.endsWith(".enc.part");
    return (await this.#deleteFrom("media", isLeft)) + (await this.#deleteFrom("files", isLeft));
  }

  /** Deletes all other files of this folder: nobody has their names any more. */
  async keepOnly(folder: StorageFolder, names: ReadonlySet<string>): Promise<void> {
    await this.#deleteFrom(folder, ({ name }) => !names.has(name));
  }

  async wipeAll(): Promise<void> {
    this.#mustBeOpen();
    const { files } = this.platform;
    // Folders from before there were several accounts belong to the first one, and have plain files.
    const older = this.slot
      ? []
      : ["velmura_media", "velmura_diag"].map((name) => `${files.documents}/${name}`);
    const removals = await Promise.allSettled([this.root, ...older].map((path) => files.remove(path)));
    this.#opened.clear();
    for (const removal of removals) if (removal.status === "rejected") throw removal.reason;
  }

  close(): void {
    this.#end.abort();
    this.#opened.clear();
  }

  async #makeFolders(): Promise<void> {
    await Promise.all(folders.map((folder) => this.platform.files.makeFolder(this.dirFor(folder))));
  }

  /** What an earlier run left behind, but for the files of a backup that may still go on. */
  async #sweepTmp(): Promise<void> {
    const lock = await this.#factsOf(`${this.root}/backup.lock`);
    const backingUp = lock && lock.modifiedAt > this.platform.clock.now() - backupPatience;
    await this.#deleteFrom("tmp", ({ name }) => !(backingUp && name.startsWith("velmura-backup-")));
  }

  async #deleteFrom(name: StorageFolder, due: (entry: FileFacts) => boolean): Promise<number> {
    const { files } = this.platform;
    const folder = this.dirFor(name);
    let freed = 0;
    for (const entry of (await files.list(folder).catch(() => [])).filter(due)) {
      try {
        await files.remove(`${folder}/${entry.name}`);
        freed += entry.size;
      } catch {
        // Left for the next sweep: another program may still have it open.
      }
    }
    return freed;
  }

  async #factsOf(path: string): Promise<FileFacts | undefined> {
    return this.platform.files.stat(path).catch(() => undefined);
  }

  #failed(why: string): undefined {
    if (this.sealedReadFailures.has(why)) return;
    this.sealedReadFailures.add(why);
    this.platform.log("media", "sealed_read_fail", { why });
  }

  #mustBeOpen(): void {
    if (this.#end.signal.aborted) throw new PlatformError("gone", "this account is closed");
  }
}

/** The still picture of a video or an animation. */
export function posterPathFor(path: string): string {
  return `${path}.poster.enc`;
}

/** Replaces separators and other special characters, so that a name from outside can't lead out of its folder. */
export function safeName(name: string): string {
  return name.replace(/[^\w.-]/g, "_");
}

/** Where the safety check's score of a photo or video lies. */
export function verdictPathFor(path: string): string {
  return `${path}.verdict.enc`;
}
