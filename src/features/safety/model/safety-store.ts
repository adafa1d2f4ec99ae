import { packKeysOf } from "#build";
import { minute } from "#core/durations.ts";
import type { Program } from "#core/hall.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { payloadOf } from "#crypto/primitives/signed-pack.ts";
import { PackShelf } from "#net/pack-shelf.ts";
import { openVerified, parseIndex, type SafetyIndexEntry, type SafetyPack } from "./safety-pack.ts";

/** The safety pack of this computer, which all its accounts share, and the way to the published one. */
export class SafetyStore {
  readonly #shelf: PackShelf;

  constructor(private readonly program: Pick<Program, "build" | "http" | "platform">) {
    this.#shelf = new PackShelf(program, { name: "safety", silence: 2 * minute });
  }

  async fetchIndex(): Promise<SafetyIndexEntry[]> {
    return parseIndex(await this.#shelf.index());
  }

  /** Gives the path of the pack as it was published. Only `open` tells whether it can be trusted. */
  async download(entry: SafetyIndexEntry): Promise<string> {
    await this.#files.makeFolder(this.#folder);
    const path = `${this.#installed}.new`;
    await this.#shelf.save(entry, { title: "The safety model", mention: "the safety model" }, path);
    this.program.platform.log("safety", "downloaded", { platform: entry.platform, bytes: entry.bytes });
    return path;
  }

  install(path: string): Promise<void> {
    return this.#files.rename(path, this.#installed);
  }

  async installed(): Promise<string | undefined> {
    return (await this.#files.stat(this.#installed)) && this.#installed;
  }

  /** Fails on a pack that the publisher didn't sign, or that breaks a rule. */
  async open(path: string): Promise<SafetyPack> {
    const { build, platform } = this.program;
    // The pack is checked where it lies. The window would stand still while it hands over so much.
    const sha256 = await platform.jobs.checkPack({ pack: path, keys: packKeysOf(build) });
    return openVerified(payloadOf(await this.#files.read(path)), sha256);
  }

  /** Gives the path for the runner. A pack is unpacked only once. */
  async unpack({ files, load, sha256 }: SafetyPack): Promise<string> {
    const folder = `${this.#folder}/${sha256.slice(0, 16)}`;
    const marker = `${folder}/.complete`;
    if (!(await this.#files.stat(marker))) {
      await this.#files.remove(folder);
      for (const [name, body] of files) {
        const path = `${folder}/${name}`;
        await this.#files.makeFolder(path.slice(0, path.lastIndexOf("/")));
        await this.#files.write(path, body);
      }
      await this.#files.write(marker, utf8("ok"));
    }
    return `${folder}/${load}`;
  }

  /** Deletes the folders of all other packs. One that resists is left for the next time. */
  async prune(keep = ""): Promise<void> {
    for (const { kind, name } of await this.#files.list(this.#folder)) {
      const folder = `${this.#folder}/${name}`;
      if (kind === "folder" && !keep.startsWith(`${folder}/`))
        await this.#files.remove(folder).catch(() => {});
    }
  }

  get #files() {
    return this.program.platform.files;
  }

  get #folder(): string {
    return `${this.#files.support}/safety`;
  }

  get #installed(): string {
    return `${this.#folder}/model.vlmpack`;
  }
}
