import { asObject, asText } from "#core/json.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import type { ChainFacts } from "#platform/archives.ts";
import type { Json } from "#platform/platform.ts";
import type { ArchiveMachine } from "./archive-machine.ts";
import { opensWith, type SealedPlace, unsealedPieces } from "./container.ts";
import { JsonWalk } from "./json-walk.ts";

/** So much of a hash tells two versions apart, and keeps the states small. */
const hashLength = 24;

export function hashOf(machine: ArchiveMachine, text: string): string {
  return machine.shaHex(text).slice(0, hashLength);
}

/** Differs between every two archives, and so says nothing of a change. */
const fleeting = new Set(["created"]);

/** Of all that a header holds beside messages and files. */
export function metaHashOf(machine: ArchiveMachine, fields: Record<string, Json>): string {
  const entries = Object.entries(fields).filter(([key]) => !fleeting.has(key));
  entries.sort(([a], [b]) => (a < b ? -1 : Number(a > b)));
  return hashOf(machine, JSON.stringify(entries));
}

/** What was last sent of a chain. */
export interface ChainState extends ChainFacts {
  meta: string;
  files: Set<string>;
  /** By chat, the JSON of its messages' hashes, which is only read when it is its turn. */
  messages: Map<string, Uint8Array>;
}

/** Nothing for whatever isn't a state under this key. */
export async function readState(
  machine: ArchiveMachine,
  path: string,
  key: Uint8Array,
): Promise<ChainState | undefined> {
  if (machine.sizeOf(path) === undefined) return undefined;
  const file = machine.open(path, "read");
  try {
    const place: SealedPlace = { file, at: 0, length: file.size };
    return (await opensWith(machine, place, key)) ? stateIn(unsealedPieces(machine, place, key)) : undefined;
  } catch {
    return undefined;
  } finally {
    file.close();
  }
}

export async function readChain(
  machine: ArchiveMachine,
  path: string,
  key: string,
): Promise<ChainFacts | undefined> {
  const state = await readState(machine, path, fromBase64(key));
  if (!state) return undefined;
  const { baseAt, baseBytes, chain, deltaBytes, seq } = state;
  return { baseAt, baseBytes, chain, deltaBytes, seq };
}

/** Puts a copy of a file in the place of another, whole or not at all. */
export async function copyWhole(machine: ArchiveMachine, from: string, to: string): Promise<void> {
  const source = machine.open(from, "read");
  const scratch = machine.scratch();
  const copy = machine.open(scratch, "write");
  try {
    for (let at = 0; at < source.size; at += 1 << 20) copy.write(at, source.read(at, 1 << 20));
  } finally {
    source.close();
    copy.close();
  }
  await machine.settle([{ from: scratch, to }]);
}

function stateIn(pieces: () => Uint8Array | undefined): ChainState | undefined {
  const json = new JsonWalk(pieces);
  const plain: Record<string, unknown> = {};
  const messages = new Map<string, Uint8Array>();
  for (const key of json.keys()) {
    if (key === "msgs" && json.isObject()) for (const chat of json.keys()) messages.set(chat, json.takeRaw());
    else plain[key] = json.take();
  }
  const { chain, files, meta, v } = plain;
  if (v !== 1 || !isChainId(chain)) return undefined;
  const number = (name: string) => (typeof plain[name] === "number" ? Math.trunc(plain[name]) : 0);
  return {
    chain,
    messages,
    meta: asText(meta) ?? "",
    seq: number("seq"),
    baseAt: number("base_at"),
    baseBytes: number("base_bytes"),
    deltaBytes: number("delta_bytes"),
    files: new Set(Array.isArray(files) ? files.map(String) : []),
  };
}

function isChainId(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{8}$/.test(value);
}

/** The hashes of one chat's messages by their ids. */
export function hashesIn(raw: Uint8Array | undefined): Map<string, string> {
  const hashes = new Map<string, string>();
  if (!raw) return hashes;
  let left: Uint8Array | undefined = raw;
  const json = new JsonWalk(() => {
    const piece = left;
    left = undefined;
    return piece;
  });
  for (const id of json.keys()) hashes.set(id, String(json.take()));
  return hashes;
}

/** What tells one file from another. */
export function fileKey({ cat, n, len, k }: { cat: string; n: string; len: number; k?: unknown }): string {
  return [cat, n, len, ...(k == null ? [] : [k])].join("/");
}

/** The place of an archive in its chain, as its header has it. */
export function linkOf(value: unknown): { id: string; seq: number } | undefined {
  const { id, seq } = asObject(value) ?? {};
  return typeof id === "string" && typeof seq === "number" ? { id, seq } : undefined;
}
