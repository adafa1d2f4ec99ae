import { asObject } from "#core/json.ts";
import { packIdPattern } from "./mm-pack.ts";

/** What the index says of a published reaction pack. */
export interface MmPackIndexEntry {
  readonly id: string;
  readonly name: string;
  readonly version: number;
  readonly file: string;
  readonly bytes: number;
  readonly sha256: string;
  /** The names of its characters. */
  readonly characters: readonly string[];
  readonly loops: number;
  readonly stickers: number;
}

const mostPackBytes = 24 << 20;

const patterns = {
  id: packIdPattern,
  name: /^.{1,40}$/s,
  file: /^[a-z0-9_.-]{1,64}\.vlmpack$/,
  sha256: /^[0-9a-f]{64}$/,
};

/** Nothing when it is no index. Entries that break a rule are left out, and so is whatever repeats an id. */
export function readPackIndex(index: unknown): MmPackIndexEntry[] | undefined {
  const { v, packs } = asObject(index) ?? {};
  if (v !== 1 || !Array.isArray(packs)) return undefined;
  const entries = new Map<string, MmPackIndexEntry>();
  for (const value of packs) {
    const entry = readEntry(value);
    if (entry && !entries.has(entry.id)) entries.set(entry.id, entry);
  }
  return [...entries.values()];
}

function readEntry(value: unknown): MmPackIndexEntry | undefined {
  const given = asObject(value);
  if (!given) return undefined;
  const { id, name, file, sha256, characters } = given;
  const { version, bytes } = given;
  if (!fits(id, "id") || !fits(name, "name") || !fits(file, "file") || !fits(sha256, "sha256"))
    return undefined;
  if (!isCount(version) || version < 1 || !isCount(bytes) || bytes < 1 || bytes > mostPackBytes)
    return undefined;
  return {
    id,
    name,
    version,
    file,
    bytes,
    sha256,
    characters: Array.isArray(characters) ? characters.filter((one) => fits(one, "name")) : [],
    loops: isCount(given.loops) ? given.loops : 0,
    stickers: isCount(given.stickers) ? given.stickers : 0,
  };
}

function fits(value: unknown, field: keyof typeof patterns): value is string {
  return typeof value === "string" && patterns[field].test(value);
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

/** With one decimal, as the screens show it. */
export function megabytes(bytes: number): string {
  return `${(bytes / 2 ** 20).toFixed(1)} MB`;
}
