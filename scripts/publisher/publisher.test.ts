/*
 * Tests publishing from the outside: most tests publish into an empty folder, then read back the
 * files and indexes and check them as a device would, by digest and signature. The first one runs
 * the real script against a relay and looks at the screen. The others call the publishing
 * functions directly with the test publisher's key. The last test publishes nothing and checks the
 * translations in the sources.
 */
import { existsSync } from "node:fs";
import { cp, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { build } from "#build";
import { ed25519Verify } from "#crypto/primitives/ed25519.ts";
import { fromBase64, fromUtf8, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { verifiedPayload } from "#crypto/primitives/signed-pack.ts";
import { readPackIndex } from "#features/faces/packs/pack-index.ts";
import { readPack } from "#features/faces/packs/sticker-pack.ts";
import { sha256Hex } from "#features/updates/manifest-signature.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { shippedFolder } from "#relay/downloads/published-files.ts";
import { emptyFolder } from "#test/folder.ts";
import { publisher } from "#test/languages.ts";
import { builtWith, runPublish } from "#test/publisher.ts";
import { reactionPack } from "#test/reaction-pack.ts";
import { openWindow } from "#test/window.ts";
import { publishLanguage, publishPack, publishShipped, signShipped } from "./packs.ts";
import { PublishedFolder, readJsonFile } from "./published-folder.ts";
import { publishVideos } from "./videos.ts";

/**
 * The public keys that the checks below accept, in Base64.
 */
const keys = [toBase64(publisher.pub)];

/**
 * Writes strings as they are and objects as JSON. Names must be plain file names, because no
 * folders are made inside.
 */
async function folderWith(files: Record<string, string | object>): Promise<string> {
  const folder = await emptyFolder();
  for (const [name, content] of Object.entries(files))
    await writeFile(join(folder, name), typeof content === "string" ? content : JSON.stringify(content));
  return folder;
}

test("a language goes from a fresh key and the script through the relay to the screen", async () => {
  const texts = { code: "pt-BR", name: "Português", english: "Portuguese", strings: { Language: "Idioma" } };
  const desk = await folderWith({ "texts.json": texts });
  const keyFile = join(desk, "key");
  // The output ends with the public key. Its 32 bytes are 44 characters in Base64: eleven groups
  // of four, the last one padded.
  const publisherKey = (await runPublish(programFolder, keyFile, "--new-key")).slice(-44);
  // The mask drops the bits for the file's type and leaves the permissions: the owner may read and
  // write, nobody else anything.
  expect((await stat(keyFile)).mode & 0o777).toBe(0o600);
  // A second run must fail rather than replace the key, as the file is opened for creation only.
  await expect(runPublish(programFolder, keyFile, "--new-key")).rejects.toThrow("already exists");

  const { page, relay } = await openWindow("/kit?only=language-picker", { publisherKey });
  const command = ["language", join(desk, "texts.json"), "--to", relay.published.folder];
  // The program in the working folder trusts another key than the fresh one, so it must refuse.
  await expect(runPublish(programFolder, keyFile, ...command)).rejects.toThrow("but the build trusts");
  // The refusal comes before the first write, so not even the folder exists.
  expect(existsSync(relay.published.folder)).toBe(false);
  // The same command succeeds once the program is built with the new public key.
  const program = await builtWith({ ...build, publisherKey });
  await runPublish(program, keyFile, ...command);

  // The page was opened before the language was published.
  await page.reload();
  const picker = page.getByRole("region", { name: "LanguagePickers" });
  await picker.getByTestId("language-pt-BR").click();
  // The heading is the translation of "Language" in the texts above, so the strings were really
  // loaded and not just listed.
  await picker.getByRole("heading", { name: "Idioma", exact: true }).waitFor();
}, 120_000);

test("a pack replaces its older version in the index, in its place, and one that devices refuse isn't published", async () => {
  const to = new PublishedFolder(await emptyFolder(), publisher);
  // Builds a folder for one version of a pack and publishes it. Fields in change override the
  // manifest's own, to make it invalid on purpose.
  const publish = async (id: string, version: number, change = {}) => {
    const { files, manifest } = reactionPack(version, id);
    const folder = await folderWith({ "manifest.json": { ...manifest, ...change } });
    for (const [name, content] of Object.entries(files)) await writeFile(join(folder, name), content);
    return publishPack(to, folder);
  };
  await publish("cats", 1);
  await publish("dogs", 1);
  // The second "cats" takes the place of the first, at position 0, instead of going behind "dogs".
  const file = await publish("cats", 2);
  await expect(publish("../cats", 1)).rejects.toThrow("Corrupt pack (manifest)");
  // A refused version 3 must leave version 2 in the index, which is compared after this.
  await expect(publish("cats", 3, { templates: [] })).rejects.toThrow("no templates");

  const pack = await readFile(join(to.folder, "downloads/packs", file));
  // The size and digest are computed from the file on disk, not taken from the index that they are
  // compared with.
  const facts = { file, bytes: pack.length, sha256: sha256Hex(pack), loops: 2, stickers: 2 };
  const characters = ["Velmu", "Nubix"];
  const index = {
    packs: [{ id: "cats", version: 2, ...facts, characters }, { id: "dogs" }],
  };
  // Fields that aren't named here may be there too, but the list must have exactly these two
  // entries in this order.
  expect(await to.read("/downloads/packs/index.json")).toMatchObject(index);
  // Reads the index with the app's own reader as well, which must accept both entries.
  expect(readPackIndex(await to.read("/downloads/packs/index.json"))).toHaveLength(2);
  verifiedPayload(pack, keys);

  // Plain stickers are handed out as a file.
  const plain = await publishPack(
    to,
    await folderWith({ "manifest.json": { id: "paws", name: "Paws" }, "paw.webp": "one" }),
  );
  const payload = verifiedPayload(await readFile(join(to.folder, "downloads/packs", plain)), keys);
  // If the file were missing from the pack, the whole payload would be compared instead, and the
  // test would fail.
  expect(fromUtf8(readPack(payload).content.get("paw.webp") ?? payload)).toBe("one");
  // A pack without a kind leaves the index as it was.
  expect(await to.read("/downloads/packs/index.json")).toMatchObject(index);
});

test("an owner's packs stand beside those of the build, all with the owner's signature, and no later build replaces them", async () => {
  const shipped = new PublishedFolder(await emptyFolder(), publisher);
  // Works on a copy, because signShipped rewrites and removes files in the folder that it is
  // given.
  await cp(shippedFolder, shipped.folder, { recursive: true });
  await signShipped(shipped);
  // The files with the old signatures are gone.
  expect(await readdir(join(shipped.folder, "downloads/packs"))).toHaveLength(5);
  const to = new PublishedFolder(await emptyFolder(), publisher);
  // The first of two runs: this one fills the empty folder, and the one after the owner's packs
  // stands for a later build.
  await publishShipped(to, shipped);
  const { files, manifest } = reactionPack();
  const own = await folderWith({ "manifest.json": manifest });
  for (const [name, content] of Object.entries(files)) await writeFile(join(own, name), content);
  await publishPack(to, own);
  const texts = { code: "de", name: "Deutsch", english: "German", strings: { Language: "Zunge" } };
  // The build has a German pack of its own, whose entry this one replaces. The name of the file is
  // kept to recognise it later.
  const german = await publishLanguage(to, join(await folderWith({ "texts.json": texts }), "texts.json"));
  // Must skip what the owner has published, since those entries carry no "shipped" mark.
  await publishShipped(to, shipped);

  const index = readPackIndex(await to.read("/downloads/packs/index.json")) ?? [];
  expect(index.map(({ name }) => name)).toEqual(["Velmu", "Nubix", "Faces"]);
  // Covers the packs of the build and the owner's alike: each must match its digest and bear the
  // publisher's signature.
  for (const { file, sha256 } of index) {
    const pack = await readFile(join(to.folder, "downloads/packs", file));
    expect(sha256Hex(pack)).toBe(sha256);
    verifiedPayload(pack, keys);
  }
  const { langs } = await to.read("/downloads/packs/lang/index.json");
  // Still six languages, so German was replaced and not added a second time.
  expect(langs).toHaveLength(6);
  // File names contain a part of the digest, so finding the owner's name here shows that its
  // content survived the second run.
  expect(langs).toContainEqual(expect.objectContaining({ code: "de", file: german }));
  const { packs } = await to.read("/downloads/packs/safety/index.json");
  const [{ file }] = packs as [{ file: string }];
  verifiedPayload(await readFile(join(to.folder, "downloads/packs/safety", file)), keys);
});

test("the index of the videos is signed under its label, and vouches for each file", async () => {
  const to = new PublishedFolder(await emptyFolder(), publisher);
  const dark = { file: "a-v1.mp4", poster: "a-v1.webp", dur: 3 };
  // The catalog names only the files; sizes and digests are left for publishVideos to fill in.
  const files = {
    "catalog.json": { videos: [{ files: { dark } }] },
    "a-v1.mp4": "film",
    "a-v1.webp": "poster",
  };
  await publishVideos(to, await folderWith(files));
  const index = await to.read("/assets/media/beta/learn/index.json");
  const catalog = fromBase64(String(index.catalog));
  // The label is written out here instead of imported, so that a changed label in the app makes
  // this test fail.
  const signed = concatBytes(utf8("VLMLEARN1\n"), catalog);
  // The signature covers the label followed by the catalog's exact bytes, which is why the index
  // holds them in Base64.
  expect(ed25519Verify(fromBase64(String(index.sig)), signed, publisher.pub)).toBe(true);
  // "film" has 4 bytes and "poster" has 6; the fields from the catalog must still be there beside
  // the new ones.
  expect(JSON.parse(fromUtf8(catalog)).videos[0].files.dark).toEqual({
    ...dark,
    bytes: 4,
    sha256: sha256Hex(utf8("film")),
    poster_bytes: 6,
    poster_sha256: sha256Hex(utf8("poster")),
  });
  expect(await readFile(join(to.folder, "assets/media/beta/learn/a-v1.mp4"), "utf8")).toBe("film");
});

test("no translation has lost or invented what goes into its text", async () => {
  const languages = join(programFolder, "assets/languages");
  // Gives the placeholders of a text without repeats and in sorted order: "{1} of {0}, {1}"
  // becomes "{0},{1}". A translation may therefore reorder or repeat them. A text without any
  // gives an empty string, as spreading null into a Set is avoided by Set itself.
  const slotsOf = (text: string) => [...new Set(text.match(/\{\d+\}/g))].sort().join();
  for (const file of (await readdir(languages)).filter((name) => name.endsWith(".json"))) {
    const { strings } = await readJsonFile(join(languages, file));
    // The key is the source text and the value its translation. Empty translations are passed
    // over.
    const wrong = Object.entries(strings as Record<string, string>).filter(
      ([text, translation]) => translation && slotsOf(text) !== slotsOf(translation),
    );
    // Comparing with an empty list makes a failure show the wrong pairs, under the name of their
    // file.
    expect(wrong, file).toEqual([]);
  }
});
