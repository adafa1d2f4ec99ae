import { asInteger, asObject, readJsonObject } from "#core/json.ts";
import { PackError, splitPayload, verifiedPayload } from "#crypto/primitives/signed-pack.ts";
import type { Files } from "#platform/platform.ts";
import { parseMmPack } from "./mm-pack.ts";

/** Where an account keeps its packs: in the folder "stickers" of its own tree. */
export interface PackHome {
  files: Files;
  root: string;
}

export interface InstalledPack {
  id: string;
  name: string;
  /** How many files were written. */
  files: number;
}

/** Puts a pack of stickers or reactions in place. What is wrong with it is told as a `PackError`. */
export async function installPack(
  pack: Uint8Array,
  publisher: Uint8Array,
  home: PackHome,
): Promise<InstalledPack> {
  return installVerified(verifiedPayload(pack, publisher), home);
}

/** The same for a payload whose signature was checked. */
export async function installVerified(
  payload: Uint8Array,
  { files, root }: PackHome,
): Promise<InstalledPack> {
  const parts = splitPayload(payload);
  if (!parts) throw new PackError("Corrupt pack (manifest length)");
  const { bodies } = parts;
  const manifest = new TextDecoder().decode(parts.header);
  const header = readJsonObject(manifest);
  if (header?.kind === "lang") throw new PackError("This is a language pack, not stickers.");
  const [id, name] = [String(header?.id ?? ""), String(header?.name ?? "")];
  const entries = header?.files;
  if (!/^[a-z0-9_]{1,40}$/.test(id) || name === "" || !Array.isArray(entries) || entries.length === 0)
    throw new PackError("Corrupt pack (manifest)");
  const isReactions = header?.v === 2 && header.kind === "doridezede";
  if (isReactions) checkReactions(manifest, entries);

  // All of them first, or a bad one would leave half of a pack.
  const pictures = entries.map((entry) => readEntry(entry, bodies.length));
  const folder = `${root}/stickers/${id}`;
  await files.makeFolder(folder);
  for (const { n, from, to } of pictures) await files.write(`${folder}/${n}`, bodies.subarray(from, to));
  if (isReactions) await files.write(`${folder}/manifest.json`, parts.header);
  return { id, name, files: entries.length };
}

/** Everything that the reactions are drawn from has to be in the pack. */
function checkReactions(manifest: string, entries: unknown[]): void {
  const corrupt = (why: string) => new PackError(`Corrupt reaction pack (${why})`);
  const names = new Set(entries.map((entry) => asObject(entry)?.n));
  const { characters, templates } = readManifest(manifest, corrupt);
  const faceless = characters.find(({ face }) => !names.has(face));
  if (faceless) throw corrupt(`face ${faceless.face} missing`);
  const empty = templates.find(({ file }) => !names.has(file));
  if (empty) throw corrupt(`${empty.file} missing`);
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
