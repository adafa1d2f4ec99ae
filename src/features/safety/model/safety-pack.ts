import { asInteger, asObject, asObjects, asText, readJsonObject } from "#core/json.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { PackError, splitPayload } from "#crypto/primitives/signed-pack.ts";
import type { ListedPack } from "#net/pack-shelf.ts";

const platforms = ["android", "apple", "windows"];
const largestPack = 32 << 20;

export interface SafetyIndexEntry extends ListedPack {
  readonly platform: string;
}

/** A score from 0 to 1 says how likely a picture is explicit. These say what follows from which score on. */
export interface Bars {
  /** It is veiled on arrival. */
  readonly blur: number;
  /** Its sender is asked first. */
  readonly nudge: number;
  /** A group with "No explicit media" refuses it. */
  readonly block: number;
}

/** The model must score a sine wave of this frequency and amplitude as `expect`, give or take `tol`. */
export type SafetySelfTest = Readonly<Record<"freq" | "amp" | "expect" | "tol", number>>;

export interface SafetyPack extends Bars {
  readonly platform: string;
  readonly version: number;
  /** The file or folder that the runner loads. */
  readonly load: string;
  readonly selfTests: readonly SafetySelfTest[];
  /** Views into the pack, no copies. */
  readonly files: ReadonlyMap<string, Uint8Array>;
  /** Of the whole pack file. */
  readonly sha256: string;
}

/** The first entry for each platform. Those that break a rule are passed over. */
export function parseIndex(json: unknown): SafetyIndexEntry[] {
  const index = asObject(json);
  if (index?.v !== 1 || !Array.isArray(index.packs))
    throw new PackError("The safety model list could not be read");
  const entries = asObjects(index.packs).flatMap((entry) => entryFromJson(entry) ?? []);
  return entries.filter((entry) => entries.find(({ platform }) => platform === entry.platform) === entry);
}

function entryFromJson(json: Record<string, unknown>): SafetyIndexEntry | undefined {
  const [platform = "", file = "", sha256 = ""] = [json.platform, json.file, json.sha256].map(asText);
  const bytes = asInteger(json.bytes) ?? 0;
  const isSound = /^[a-z0-9_.-]{1,80}\.vlmpack$/.test(file) && /^[0-9a-f]{64}$/.test(sha256);
  const fits = platforms.includes(platform) && bytes >= 1 && bytes <= largestPack;
  return isSound && fits ? { platform, file, bytes, sha256 } : undefined;
}

/** Reads the payload of a pack whose signature holds. */
export function openVerified(payload: Uint8Array, sha256: string): SafetyPack {
  const parts = payload.length < 4 ? undefined : splitPayload(payload);
  const text = parts && jsonTextOf(parts.header);
  if (!parts || text === undefined) throw new PackError("Corrupt safety pack");
  const manifest = readJsonObject(text);
  if (manifest?.kind !== "safety" || !Array.isArray(manifest.files))
    throw new PackError("Not a Velmura safety pack");

  const [id = "", platform = "", load = ""] = [manifest.id, manifest.platform, manifest.load].map(asText);
  if (!/^[a-z0-9-]{1,40}$/.test(id)) throw corrupt("id");
  if (!platforms.includes(platform)) throw corrupt("platform");
  if (!isSafePath(load)) throw corrupt("load");
  const selfTests = asObjects(manifest.selftest).filter(isSelfTest);
  if (selfTests.length < 2) throw corrupt("self-test");
  const files = new Map(manifest.files.map((entry) => fileOf(entry, parts.bodies)));
  if (![...files.keys()].some((name) => name === load || name.startsWith(`${load}/`)))
    throw corrupt("model missing");

  const bar = (name: keyof Bars) => {
    const value = asObject(manifest.thresholds)?.[name];
    if (typeof value !== "number" || value <= 0 || value >= 1) throw corrupt(`threshold ${name}`);
    return value;
  };
  const bars = { blur: bar("blur"), nudge: bar("nudge"), block: bar("block") };
  return { platform, version: asInteger(manifest.version) ?? 1, load, selfTests, files, sha256, ...bars };
}

function jsonTextOf(bytes: Uint8Array): string | undefined {
  try {
    const text = fromUtf8(bytes);
    JSON.parse(text);
    return text;
  } catch {
    return undefined;
  }
}

function isSelfTest(test: Record<string, unknown>): test is SafetySelfTest {
  return [test.freq, test.amp, test.expect, test.tol].every((value) => typeof value === "number");
}

function fileOf(entry: unknown, bodies: Uint8Array): [name: string, body: Uint8Array] {
  const { n, o, l } = asObject(entry) ?? {};
  const name = asText(n) ?? "";
  const from = asInteger(o) ?? -1;
  const length = asInteger(l) ?? -1;
  if (!isSafePath(name) || from < 0 || length < 0 || from + length > bodies.length) throw corrupt("files");
  return [name, bodies.subarray(from, from + length)];
}

/** Whether a path can't lead out of the folder to which it is joined. */
function isSafePath(path: string): boolean {
  return /^[\w./-]{1,160}$/.test(path) && path.split("/").every((step) => !["", ".", ".."].includes(step));
}

function corrupt(what: string): PackError {
  return new PackError(`Corrupt safety pack (${what})`);
}
