import { readdir, readFile, rm } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { asObjects } from "#core/json.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { packMagic, payloadOf } from "#crypto/primitives/signed-pack.ts";
import { parseMmPack } from "#features/faces/packs/mm-pack.ts";
import { readPack } from "#features/faces/packs/sticker-pack.ts";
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

const reactions: Shelf = { folder: "/downloads/packs", list: "packs", by: "id", mostMegabytes: 24 };

const safety: Shelf = { folder: "/downloads/packs/safety", list: "packs", by: "platform", mostMegabytes: 32 };

const allShelves = [reactions, safety, languages];

/** By the "kind" of a pack's manifest. Plain stickers have none, and no index: people are given the file. */
const shelves = new Map<unknown, Shelf & { entryOf(manifest: Fields): Fields }>([
  ["doridezede", { ...reactions, entryOf: reactionEntry }],
  ["safety", { ...safety, entryOf: ({ platform, version = 1 }) => ({ platform, version }) }],
]);

/** Devices refuse a pack that breaks a rule, so it isn't published. */
function reactionEntry(manifest: Fields): Fields {
  const { characters, id, name, templates, version } = parseMmPack(JSON.stringify(manifest), noFile);
  const loops = templates.filter(({ kind }) => kind === "loop").length;
  const names = characters.map((character) => character.name);
  return { id, name, version, characters: names, loops, stickers: templates.length - loops };
}

const noFile = async () => new Uint8Array();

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
  if (!shelf && manifest.kind !== undefined)
    throw new Error(`The manifest's "kind" must be one of: ${[...shelves.keys()].join(", ")}.`);
  const files = new Map<string, Uint8Array>();
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path).split(sep).join("/");
    const isHidden = /(^|\/)\./.test(name);
    if (entry.isFile() && !isHidden && name !== "manifest.json") files.set(name, await readFile(path));
  }
  const pack = signedPack(to, manifest, files);
  // Safety models have files in folders. All others are read as a device does before it unpacks them.
  if (manifest.kind !== "safety") readPack(payloadOf(pack));
  if (shelf) return shelve(to, shelf, pack, shelf.entryOf(manifest));
  const file = fileOf(String(manifest.id), pack);
  await to.put(`/downloads/packs/${file}`, pack);
  return file;
}

/**
 * Lays out the packs that came with the build: a relay shows no others beside an index, and another web server never has them. Where the
 * owner has published one by the same name, that stays.
 */
export async function publishShipped(to: PublishedFolder, shipped: PublishedFolder): Promise<void> {
  for (const shelf of allShelves) {
    const there = await entriesOf(to, shelf);
    for (const { entry, pack } of await packsIn(shipped, shelf)) {
      const known = there.find((one) => one[shelf.by] === entry[shelf.by]);
      if (!known || known.shipped) await shelve(to, shelf, pack, { ...entry, shipped: true });
    }
  }
}

/** Replaces the signatures of all packs there by those of the folder's key. Gives the names of their files. */
export async function signShipped(to: PublishedFolder): Promise<string[]> {
  const files: string[] = [];
  for (const shelf of allShelves)
    for (const { entry, pack } of await packsIn(to, shelf)) {
      const file = await shelve(to, shelf, signed(to, payloadOf(pack)), entry);
      if (file !== entry.file) await rm(join(to.folder, shelf.folder, String(entry.file)));
      files.push(file);
    }
  return files;
}

/** The packs that are published on that shelf, with what its index says of them. */
async function packsIn(published: PublishedFolder, shelf: Shelf) {
  const folder = join(published.folder, shelf.folder);
  const entries = await entriesOf(published, shelf);
  return Promise.all(
    entries.map(async (entry) => ({ entry, pack: await readFile(join(folder, String(entry.file))) })),
  );
}

async function entriesOf(published: PublishedFolder, { folder, list }: Shelf): Promise<Fields[]> {
  return asObjects((await published.read(`${folder}/index.json`))[list]);
}

/** Named by its content, so that an index that a device has fetched before stays true. */
function fileOf(name: string, pack: Uint8Array): string {
  return `${name.toLowerCase()}-${sha256Hex(pack).slice(0, 8)}.vlmpack`;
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
  return signed(to, payload);
}

function signed(to: PublishedFolder, payload: Uint8Array): Uint8Array {
  return concatBytes(packMagic, to.sign(payload), payload);
}

async function shelve(to: PublishedFolder, shelf: Shelf, pack: Uint8Array, facts: Fields): Promise<string> {
  const { folder, list, by, mostMegabytes } = shelf;
  const name = facts[by];
  if (typeof name !== "string" || !/^\w[\w-]{0,39}$/.test(name)) throw new Error(`"${by}" is no plain name.`);
  if (pack.length > mostMegabytes * 2 ** 20) throw new Error(`The pack is larger than ${mostMegabytes} MB.`);
  const file = fileOf(name, pack);
  const sha256 = sha256Hex(pack);
  const entries = await entriesOf(to, shelf);
  const known = entries.findIndex((entry) => entry[by] === name);
  entries[known < 0 ? entries.length : known] = { ...facts, file, bytes: pack.length, sha256 };
  await to.put(`${folder}/${file}`, pack);
  await to.put(`${folder}/index.json`, JSON.stringify({ v: 1, [list]: entries }, undefined, 2));
  return file;
}
