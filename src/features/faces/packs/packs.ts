import { packKeysOf } from "#build";
import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObject, readJsonObject } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { PackError, payloadOf } from "#crypto/primitives/signed-pack.ts";
import { PackShelf } from "#net/pack-shelf.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";
import { type MmPack, packIdPattern, parseMmPack } from "./mm-pack.ts";
import { type MmPackIndexEntry, readPackIndex } from "./pack-index.ts";
import { finishInstalls, installVerified, type PackHome, type Promised } from "./sticker-pack.ts";

/** A pack of plain pictures. */
export interface StickerPack {
  readonly name: string;
  /** Where its pictures lie, in their order. */
  readonly files: readonly string[];
}

const indexLasts = 10 * minute;

/** The reactions and stickers that are installed for this account, and the way to the published ones. */
export class Packs extends Family {
  /** In the order in which they were loaded. */
  mmPacks: readonly MmPack[] = [];
  stickerPacks: ReadonlyMap<string, StickerPack> = new Map();
  /** Set once the packs on the disk have been read. Until then, nobody knows whether one is missing. */
  loaded = false;
  #index: { entries: readonly MmPackIndexEntry[]; at: number } | undefined;
  #autoUpdateRan = false;
  #installs = new Serial();

  /** The chats needn't wait for it. */
  override load(): void {
    this.app.aside(
      "packs_load_fail",
      this.#installs.run(() => this.#loadInstalled()),
    );
  }

  mmPack(id: string): MmPack | undefined {
    return this.mmPacks.find((pack) => pack.id === id);
  }

  mmInstalledVersion(id: string): number | undefined {
    return this.mmPack(id)?.version;
  }

  /** The size of its files. */
  async mmPackBytes(id: string): Promise<number> {
    const facts = await this.#files.list(this.#folderOf(id)).catch(() => []);
    return facts.reduce((sum, { kind, size }) => sum + (kind === "file" ? size : 0), 0);
  }

  /**
   * Takes a pack of stickers or reactions once its signature shows that Velmura published it, and gives its name. What is wrong
   * with it is told as a `PackError`.
   */
  async installStickerPack(pack: Uint8Array): Promise<string> {
    const payload = await this.#verified(pack);
    return this.#installs.run(() => this.#install(payload));
  }

  removeStickerPack(id: string): Promise<void> {
    return this.#installs.run(async () => {
      if (!this.mmPack(id) && !this.stickerPacks.has(id)) return;
      this.#forget(id);
      await this.#files.remove(this.#folderOf(id)).catch(() => {});
      await this.#persistStickerPacks();
      this.app.log("ui", "sticker_pack_removed", { id });
      this.app.changed();
    });
  }

  /** The published reaction packs. What keeps them from being read is told as a `PackError`. */
  async mmFetchIndex({ maxAge = indexLasts } = {}): Promise<readonly MmPackIndexEntry[]> {
    const { clock } = this.app;
    if (this.#index && clock.now() - this.#index.at < maxAge) return this.#index.entries;
    const entries = readPackIndex(await this.#shelf.index());
    if (!entries) throw new PackError("The pack index could not be read");
    this.#index = { entries, at: clock.now() };
    this.app.changed();
    return entries;
  }

  /**
   * Fetches and installs a published pack, and gives its name. Nothing when it was to replace one that the user has removed
   * meanwhile: that stays away.
   */
  async mmGetPack(
    entry: MmPackIndexEntry,
    onReceived?: (bytes: number) => void,
  ): Promise<string | undefined> {
    const { id, version } = entry;
    const isUpdate = this.mmPack(id) !== undefined;
    const pack = await this.#shelf.download(entry, { title: entry.name, ...(onReceived && { onReceived }) });
    this.app.log("packs", "downloaded", { id, v: version, bytes: pack.length });
    const payload = await this.#verified(pack);
    // Asked in its turn, since a removal may be waiting before it.
    const name = await this.#installs.run(async () =>
      isUpdate && !this.mmPack(id) ? undefined : this.#install(payload, entry),
    );
    if (name !== undefined) this.app.log("mm", "pack_got", { id, v: version });
    return name;
  }

  get mmUpdatesAvailable(): number {
    return (this.#index?.entries ?? []).filter((entry) => this.#isOutdated(entry)).length;
  }

  /** Once in each run, when the user wants it. */
  async mmAutoUpdatePacks(): Promise<void> {
    if (this.#autoUpdateRan) return;
    this.#autoUpdateRan = true;
    const { log, settings } = this.app;
    await this.#installs.idle();
    if (!settings.packsAutoUpdate || this.mmPacks.length === 0) return;
    const entries = await this.mmFetchIndex().catch((error) => {
      log("mm", "pack_auto_index_fail", { err: String(error) });
      return [];
    });
    for (const entry of entries) {
      // While the others were fetched, the user may have removed it or updated it themselves.
      if (!this.#isOutdated(entry)) continue;
      const { id, version } = entry;
      const from = this.mmInstalledVersion(id);
      try {
        const name = await this.mmGetPack(entry);
        if (name !== undefined) log("mm", "pack_auto_updated", { id, from, to: version });
      } catch (error) {
        log("mm", "pack_auto_update_fail", { id, err: String(error) });
      }
    }
  }

  #isOutdated({ id, version }: MmPackIndexEntry): boolean {
    return (this.mmInstalledVersion(id) ?? Infinity) < version;
  }

  /** What is in a pack that Velmura published. */
  async #verified(pack: Uint8Array): Promise<Uint8Array> {
    const { build, platform } = this.app.program;
    const payload = payloadOf(pack);
    await platform.jobs.checkPack({ pack, keys: packKeysOf(build) }).catch((error) => {
      const isForged = error instanceof PlatformError && error.code === "failed";
      throw isForged ? new PackError(error.message) : error;
    });
    return payload;
  }

  /** One at a time. */
  async #install(payload: Uint8Array, promised?: Promised): Promise<string> {
    const { id, name, files } = await installVerified(payload, this.#home, promised);
    const isReactions = await this.#loadPack(id, name);
    await this.#persistStickerPacks();
    this.app.log("ui", isReactions ? "mm_pack_installed" : "sticker_pack_installed", { id, files });
    this.app.changed();
    return name;
  }

  async #loadInstalled(): Promise<void> {
    const { log } = this.app.program.platform;
    try {
      const stored = readJsonObject((await this.app.secureStore.stickerPacks.read()) ?? "") ?? {};
      for (const id of await finishInstalls(this.#home)) {
        const name = asObject(stored[id])?.n;
        // What isn't in the list is either a reaction pack or the rest of one that was removed.
        await this.#loadPack(id, name === undefined ? undefined : String(name)).catch((error) =>
          logError(log, "mm_pack_parse_fail", error, { dir: id }),
        );
      }
    } catch (error) {
      logError(log, "mm_installed_scan_fail", error);
    }
    // Said after a failure too, so that reactions whose pack isn't here lead to where it can be had.
    this.loaded = true;
    this.app.changed();
  }

  /** Whether it is one of reactions. A plain one is taken only under a name. */
  async #loadPack(id: string, name: string | undefined): Promise<boolean> {
    const folder = this.#folderOf(id);
    const files = (await this.#files.list(folder)).filter(({ kind }) => kind === "file");
    const names = files.map((file) => file.name).sort();
    if (!names.includes("manifest.json")) {
      this.#forget(id);
      const pack = { name: name ?? "", files: names.map((one) => `${folder}/${one}`) };
      if (name !== undefined) this.stickerPacks = new Map(this.stickerPacks).set(id, pack);
      return false;
    }
    const manifest = fromUtf8(await this.#files.read(`${folder}/manifest.json`));
    const pack = parseMmPack(manifest, (file) => this.#files.read(`${folder}/${file}`));
    if (pack.id !== id) throw new PackError("bad pack id");
    this.#forget(id);
    this.mmPacks = [...this.mmPacks, pack];
    this.app.log("mm", "pack_loaded", { id, n: pack.templates.length });
    return true;
  }

  #forget(id: string): void {
    const old = this.mmPack(id);
    if (old) this.app.faces.assets.drop(old);
    this.mmPacks = this.mmPacks.filter((pack) => pack.id !== id);
    this.stickerPacks = new Map([...this.stickerPacks].filter(([one]) => one !== id));
  }

  async #persistStickerPacks(): Promise<void> {
    const packs = [...this.stickerPacks].map(([id, { name: n, files }]) => [id, { n, files }]);
    await this.app.secureStore.stickerPacks.save(JSON.stringify(Object.fromEntries(packs)));
  }

  get #shelf(): PackShelf {
    return new PackShelf(this.app.program, {
      name: "packs",
      folder: "",
      silence: minute,
      counts: true,
      whenEmpty: "No reaction packs are published yet",
    });
  }

  #folderOf(id: string): string {
    if (!packIdPattern.test(id)) throw new PackError("bad pack id");
    return `${this.#home.root}/stickers/${id}`;
  }

  get #files() {
    return this.app.program.platform.files;
  }

  get #home(): PackHome {
    return { files: this.#files, root: this.app.storage.root };
  }
}
