import { asObject } from "#core/json.ts";

export const langCodePattern = /^[a-z]{2,3}(-[A-Z]{2})?$/;
const mostBytes = 4 * 1024 * 1024;

/** A language that is published: where its pack is, and by what it can be told that it arrived whole. */
export interface LangIndexEntry {
  code: string;
  /** What its speakers call it. */
  name: string;
  english: string;
  file: string;
  bytes: number;
  sha256: string;
}

/** What the published list offers; entries that can't be used are left out. Nothing when it is no such list. */
export function readLangIndex(list: Record<string, unknown> | undefined): LangIndexEntry[] | undefined {
  if (list?.v !== 1 || !Array.isArray(list.langs)) return undefined;
  const entries = new Map<string, LangIndexEntry>();
  for (const value of list.langs) {
    const entry = langIndexEntryFromJson(value);
    if (entry && !entries.has(entry.code)) entries.set(entry.code, entry);
  }
  return [...entries.values()];
}

function langIndexEntryFromJson(value: unknown): LangIndexEntry | undefined {
  const { code, name, english, file, bytes, sha256 } = asObject(value) ?? {};
  if (typeof code !== "string" || !langCodePattern.test(code)) return undefined;
  if (typeof name !== "string" || name.length < 1 || name.length > 40) return undefined;
  if (typeof file !== "string" || !/^[a-z0-9_.-]{1,64}\.vlmpack$/.test(file)) return undefined;
  if (typeof bytes !== "number" || !Number.isInteger(bytes) || bytes < 1 || bytes > mostBytes)
    return undefined;
  if (typeof sha256 !== "string" || !/^[0-9a-f]{64}$/.test(sha256)) return undefined;
  return {
    code,
    name,
    english: typeof english === "string" && english ? english : code,
    file,
    bytes,
    sha256,
  };
}

/** The size of a pack as people read it. */
export function sizeLabel(bytes: number): string {
  const mebibyte = 1024 * 1024;
  return bytes < mebibyte ? `${Math.ceil(bytes / 1024)} KB` : `${(bytes / mebibyte).toFixed(1)} MB`;
}
