import { packKeysOf } from "#build";
import { minute } from "#core/durations.ts";
import type { Program } from "#core/hall.ts";
import { readJsonObject } from "#core/json.ts";
import { fromUtf8, toHex, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { PackError, splitPayload, verifiedPayload } from "#crypto/primitives/signed-pack.ts";
import { PackShelf } from "#net/pack-shelf.ts";
import { PlatformError } from "#platform/platform.ts";
import { type LangIndexEntry, readLangIndex } from "./lang-index.ts";
import { LangPack } from "./lang-pack.ts";

const ending = ".vlmpack";

/**
 * The language packs of this computer, which all its accounts share, and the way to the published ones. What goes
 * wrong on that way is told as a `PackError`, in words for the user.
 */
export class LangStore {
  readonly #shelf: PackShelf;

  constructor(private readonly program: Pick<Program, "build" | "http" | "lang" | "platform">) {
    this.#shelf = new PackShelf(program, {
      name: "lang",
      silence: minute,
      whenEmpty: "No languages are published yet",
    });
  }

  /** Restores the language of the last run. When its pack no longer opens, English stays. */
  async restore(): Promise<void> {
    const code = await this.activeCode();
    this.program.lang.use(code === undefined ? undefined : await this.loadInstalled(code));
  }

  async activeCode(): Promise<string | undefined> {
    const active = await this.#files.read(this.#placeOf("active")).then(fromUtf8, () => "");
    return active.trim() || undefined;
  }

  /** Stores which language is in use. For English, which needs no pack, the file is removed. */
  async setActiveCode(code: string | undefined): Promise<void> {
    const place = this.#placeOf("active");
    try {
      if (code === undefined || code === "en") await this.#files.remove(place);
      else await this.#write(place, utf8(code));
    } catch (error) {
      this.program.platform.log("lang", "active_fail", { code, err: String(error) });
    }
  }

  async loadInstalled(code: string): Promise<LangPack | undefined> {
    try {
      return this.open(await this.#files.read(this.#placeOf(code + ending)), code);
    } catch (error) {
      if (!(error instanceof PlatformError && error.code === "missing"))
        this.program.platform.log("lang", "load_fail", { code, err: String(error) });
      return undefined;
    }
  }

  /** Fails on a pack that the publisher didn't sign, or that is another language than asked for. */
  open(pack: Uint8Array, code: string): LangPack {
    const payload = verifiedPayload(pack, packKeysOf(this.program.build));
    const opened = openVerified(payload, toHex(sha256(pack)));
    if (opened.code !== code) throw new PackError("Not a Velmura language pack");
    return opened;
  }

  /** The SHA-256 of each installed pack by its language. */
  async installed(): Promise<Map<string, string>> {
    const found = new Map<string, string>();
    try {
      for (const { name } of await this.#files.list(this.#folder)) {
        if (!name.endsWith(ending)) continue;
        const digest = await this.program.platform.jobs.digestFile({ path: this.#placeOf(name) });
        found.set(name.slice(0, -ending.length), digest);
      }
    } catch {
      // Return the packs that were found before the failure.
    }
    return found;
  }

  save(code: string, pack: Uint8Array): Promise<void> {
    return this.#write(this.#placeOf(code + ending), pack);
  }

  async remove(code: string): Promise<void> {
    await this.#files.remove(this.#placeOf(code + ending)).catch(() => {});
  }

  async fetchIndex(): Promise<LangIndexEntry[]> {
    const index = readLangIndex(await this.#shelf.index());
    if (!index) throw new PackError("The language list could not be read");
    return index;
  }

  /** The pack as it was published. Only `open` tells whether it can be trusted. */
  async download(entry: LangIndexEntry): Promise<Uint8Array> {
    const pack = await this.#shelf.download(entry, { title: entry.english });
    this.program.platform.log("lang", "downloaded", { code: entry.code, bytes: entry.bytes });
    return pack;
  }

  async #write(path: string, data: Uint8Array): Promise<void> {
    await this.#files.makeFolder(this.#folder);
    await this.#files.write(path, data);
  }

  get #files() {
    return this.program.platform.files;
  }

  get #folder(): string {
    return `${this.#files.support}/lang`;
  }

  #placeOf(name: string): string {
    return `${this.#folder}/${name}`;
  }
}

function openVerified(payload: Uint8Array, version: string): LangPack {
  const parts = splitPayload(payload);
  if (!parts) throw corrupt();
  const header = readJsonObject(textOf(parts.header));
  if (header?.kind !== "lang" || !Array.isArray(header.files))
    throw new PackError("Not a Velmura language pack");
  const entry = header.files.find((file) => file?.n === "strings.json");
  const { o: from, l: length } = entry ?? {};
  if (!isPlace(from) || !isPlace(length) || from + length > parts.bodies.length) throw corrupt();
  return LangPack.parse(textOf(parts.bodies.subarray(from, from + length)), version);
}

function textOf(bytes: Uint8Array): string {
  try {
    return fromUtf8(bytes);
  } catch {
    throw corrupt();
  }
}

function corrupt(): PackError {
  return new PackError("Corrupt language pack");
}

function isPlace(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0;
}
