import { readdir, readFile } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { asObjects } from "#core/json.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { packMagic } from "#crypto/primitives/signed-pack.ts";
import { sha256Hex } from "#features/updates/manifest-signature.ts";
import { LangPack } from "#ui/language/lang-pack.ts";
import { type PublishedFolder, readJsonFile } from "./published-folder.ts";

type Fields = Record<string, unknown>;

/** Where one kind of pack is published, and what its index says of each. */
interface Shelf {
  folder: string;
  /** The index's name for its list. */
  list: string;
  /** A new pack replaces the one that has the same in this field. */
  by: string;
  /** Devices skip an entry that is larger. */
  mostMegabytes: number;
}

const languages: Shelf = { folder: "/downloads/packs/lang", list: "langs", by: "code", mostMegabytes: 4 };

/** By the "kind" of a pack's manifest. */
const shelves = new Map<unknown, Shelf & { entryOf(manifest: Fields): Fields }>([
  [
    "doridezede",
    { folder: "/downloads/packs", list: "packs", by: "id", mostMegabytes: 24, entryOf: stickerEntry },
  ],
  [
    "safety",
    {
      ...{ folder: "/downloads/packs/safety", list: "packs", by: "platform", mostMegabytes: 32 },
      entryOf: ({ platform, version = 1 }) => ({ platform, version }),
    },
  ],
]);

function stickerEntry({ id, name, version = 1, characters, templates }: Fields): Fields {
  const count = (kind: string) => asObjects(templates).filter((template) => template.kind === kind).length;
  const names = asObjects(characters).map((character) => character.name);
  return { id, name, version, characters: names, loops: count("loop"), stickers: count("sticker") };
}

export async function publishLanguage(to: PublishedFolder, file: string): Promise<string> {
  const texts = await readFile(file, "utf8");
  const { code, name, english } = LangPack.parse(texts, "");
  const pack = signedPack(to, { kind: "lang" }, new Map([["strings.json", utf8(texts)]]));
  return shelve(to, languages, pack, { code, name, english });
}

/** Packs all that lies in the folder, with its manifest.json as the header. */
export async function publishPack(to: PublishedFolder, folder: string): Promise<string> {
  const manifest = await readJsonFile(join(folder, "manifest.json"));
  const shelf = shelves.get(manifest.kind);
  if (!shelf) throw new Error(`The manifest's "kind" must be one of: ${[...shelves.keys()].join(", ")}.`);
  const files = new Map<string, Uint8Array>();
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path).split(sep).join("/");
    const isHidden = /(^|\/)\./.test(name);
    if (entry.isFile() && !isHidden && name !== "manifest.json") files.set(name, await readFile(path));
  }
  return shelve(to, shelf, signedPack(to, manifest, files), shelf.entryOf(manifest));
}

function signedPack(to: PublishedFolder, manifest: Fields, bodies: Map<string, Uint8Array>): Uint8Array {
  const files: { n: string; o: number; l: number }[] = [];
  let offset = 0;
  for (const [name, { length }] of bodies) {
    files.push({ n: name, o: offset, l: length });
    offset += length;
  }
  const header = utf8(JSON.stringify({ ...manifest, files }));
  const length = Buffer.alloc(4);
  length.writeUInt32BE(header.length);
  const payload = concatBytes(length, header, ...bodies.values());
  return concatBytes(packMagic, to.sign(payload), payload);
}

async function shelve(to: PublishedFolder, shelf: Shelf, pack: Uint8Array, facts: Fields): Promise<string> {
  const { folder, list, by, mostMegabytes } = shelf;
  const name = facts[by];
  if (typeof name !== "string" || !/^\w[\w-]{0,39}$/.test(name)) throw new Error(`"${by}" is no plain name.`);
  if (pack.length > mostMegabytes * 2 ** 20) throw new Error(`The pack is larger than ${mostMegabytes} MB.`);
  const sha256 = sha256Hex(pack);
  // Named by its content, so that an index that a device has fetched before stays true.
  const file = `${name.toLowerCase()}-${sha256.slice(0, 8)}.vlmpack`;
  const entries = asObjects((await to.read(`${folder}/index.json`))[list]);
  const known = entries.findIndex((entry) => entry[by] === name);
  entries[known < 0 ? entries.length : known] = { ...facts, file, bytes: pack.length, sha256 };
  await to.put(`${folder}/${file}`, pack);
  await to.put(`${folder}/index.json`, JSON.stringify({ v: 1, [list]: entries }, undefined, 2));
  return file;
}
