import { asInteger, asObject, readJsonObject } from "#core/json.ts";
import { PackError, splitPayload } from "#crypto/primitives/signed-pack.ts";
import type { Files } from "#platform/platform.ts";
import { type MmPack, packIdPattern, parseMmPack } from "./mm-pack.ts";

/** Where an account keeps its packs: in the folder "stickers" of its own tree. */
export interface PackHome {
  files: Files;
  root: string;
}

export interface InstalledPack {
  id: string;
  name: string;
  /** How many files were written, with the manifest of reactions. */
  files: number;
}

/** What the user was promised of a pack that is fetched for them. */
export interface Promised {
  readonly id: string;
  readonly version: number;
}

/**
 * Puts a pack of stickers or reactions in place of its older version. Its signature has been checked. What is wrong with it is
 * told as a `PackError`, and then the older version stays. An account installs one pack at a time.
 */
export async function installVerified(
  payload: Uint8Array,
  home: PackHome,
  promised?: Promised,
): Promise<InstalledPack> {
  const { content, id, name, version } = readPack(payload);
  // The index isn't signed. It may lead to any pack of the publisher's, also to an old one with a known flaw.
  if (promised && (promised.id !== id || version < promised.version))
    throw new PackError(`${name} is another pack than the index says — not kept`);
  await swapIn(id, content, home);
  return { id, name, files: content.size };
}

interface PackContent {
  readonly id: string;
  readonly name: string;
  /** 0 for plain stickers, which have none. */
  readonly version: number;
  /** What is written into its folder, by the names of the files. */
  readonly content: ReadonlyMap<string, Uint8Array>;
}

/** Reads all of a pack, or says what is wrong with it as a `PackError`. */
export function readPack(payload: Uint8Array): PackContent {
  const parts = splitPayload(payload);
  if (!parts) throw new PackError("Corrupt pack (manifest length)");
  const { bodies } = parts;
  const manifest = new TextDecoder().decode(parts.header);
  const header = readJsonObject(manifest);
  if (header?.kind === "lang") throw new PackError("This is a language pack, not stickers.");
  const id = String(header?.id ?? "");
  const name = String(header?.name ?? "");
  const entries = header?.files;
  if (!packIdPattern.test(id) || name === "" || !Array.isArray(entries) || entries.length === 0)
    throw new PackError("Corrupt pack (manifest)");
  const isReactions = header?.v === 2 && header.kind === "doridezede";
  const version = isReactions ? checkReactions(manifest, entries).version : 0;
  const files = entries.map((entry) => readEntry(entry, bodies.length));
  const content = new Map(files.map(({ n, from, to }) => [n, bodies.subarray(from, to)]));
  if (isReactions) content.set("manifest.json", parts.header);
  return { id, name, version, content };
}

/** Beside a pack's folder, while a new version replaces it. No pack's id begins with a dot. */
const fresh = (id: string) => `.${id}.new`;
const outgoing = (id: string) => `.${id}.old`;

/** A kill at any moment leaves the old version or the new one, once `finishInstalls` has run. */
async function swapIn(
  id: string,
  content: ReadonlyMap<string, Uint8Array>,
  { files, root }: PackHome,
): Promise<void> {
  const at = (name: string) => `${root}/stickers/${name}`;
  try {
    await files.remove(at(fresh(id)));
    await files.makeFolder(at(fresh(id)));
    for (const [name, body] of content) await files.write(`${at(fresh(id))}/${name}`, body);
    await files.remove(at(outgoing(id)));
    if (await files.stat(at(id))) await files.rename(at(id), at(outgoing(id)));
    await files.rename(at(fresh(id)), at(id));
  } catch (error) {
    await finishInstalls({ files, root }).catch(() => {});
    throw error;
  }
  await files.remove(at(outgoing(id))).catch(() => {});
}

/** Tidies up after an install that was cut off. Gives the names of all packs that are there. */
export async function finishInstalls({ files, root }: PackHome): Promise<string[]> {
  const folder = `${root}/stickers`;
  if (!(await files.stat(folder))) return [];
  const names = (await files.list(folder)).filter(({ kind }) => kind === "folder").map(({ name }) => name);
  const packs = new Set(names.filter((name) => packIdPattern.test(name)));
  for (const name of names) {
    const [, id, state] = /^\.([a-z0-9_]{1,40})\.(new|old)$/.exec(name) ?? [];
    if (id === undefined) continue;
    // What resists is left for the next start.
    if (state === "new" || packs.has(id)) await files.remove(`${folder}/${name}`).catch(() => {});
    else {
      await files.rename(`${folder}/${name}`, `${folder}/${id}`);
      packs.add(id);
    }
  }
  return [...packs].sort();
}

/** Refuses a pack that lacks something from which its reactions are drawn. */
function checkReactions(manifest: string, entries: unknown[]): MmPack {
  const corrupt = (why: string) => new PackError(`Corrupt reaction pack (${why})`);
  const names = new Set(entries.map((entry) => asObject(entry)?.n));
  const pack = readManifest(manifest, corrupt);
  const { characters, templates } = pack;
  const faceless = characters.find(({ face }) => !names.has(face));
  if (faceless) throw corrupt(`face ${faceless.face} missing`);
  const empty = templates.find(({ file }) => !names.has(file));
  if (empty) throw corrupt(`${empty.file} missing`);
  return pack;
}

function readManifest(manifest: string, corrupt: (why: string) => PackError) {
  try {
    return parseMmPack(manifest, async () => new Uint8Array());
  } catch (error) {
    throw error instanceof PackError ? corrupt(error.message) : error;
  }
}

function readEntry(entry: unknown, length: number): { n: string; from: number; to: number } {
  const file = asObject(entry);
  if (!file) throw new PackError("Corrupt pack (file entry)");
  const n = String(file.n ?? "");
  const from = asInteger(file.o) ?? -1;
  const size = asInteger(file.l) ?? -1;
  const fits = from >= 0 && size >= 1 && from + size <= length;
  if (!/^[a-z0-9_-]{1,48}\.(webp|png|gif)$/.test(n) || !fits)
    throw new PackError("Corrupt pack (file bounds)");
  return { n, from, to: from + size };
}
