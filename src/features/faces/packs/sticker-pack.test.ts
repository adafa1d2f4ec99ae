/*
 * Checks how a signed pack gets onto the disk: which files end up in its folder, what remains when
 * an install is cut off at any step, and which packs are refused with which words. Packs are built
 * and signed here with a fresh key pair, verified with its public key and then installed into an
 * empty folder of their own. finishInstalls plays the part of the next start after a broken
 * install.
 */
import { expect, test } from "vitest";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { fromUtf8, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { verifiedPayload } from "#crypto/primitives/signed-pack.ts";
import { NodeFiles } from "#platform/node/files/files.ts";
import { emptyFolder } from "#test/folder.ts";
import { signedPack, signedPayload } from "#test/pack.ts";
import { finishInstalls, installVerified, type PackHome, type Promised } from "./sticker-pack.ts";

const publisher = ed25519Pair();
const stickers = { id: "cats", name: "Cats" };

/**
 * Being async, it turns a fault thrown by the verification into a rejection too, so the tests
 * await both kinds alike.
 */
const install = async (pack: Uint8Array, to: PackHome, promised?: Promised) =>
  installVerified(verifiedPayload(pack, [toBase64(publisher.pub)]), to, promised);

async function home() {
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  return { files, root: files.documents };
}

const reactions = {
  v: 2,
  kind: "doridezede",
  id: "faces",
  name: "Faces",
  characters: [{ id: "ann", name: "Ann", face: "ann.webp" }],
  templates: [
    {
      id: "slow_clap",
      kind: "sticker",
      character: "ann",
      file: "clap.webp",
      n: 1,
      fps: 0,
      w: 64,
      h: 64,
      track: [[32, 32, 10, 12, 0]],
    },
  ],
};

test("stickers are put in place, and reactions with their manifest", async () => {
  const { files, root } = await home();
  const cats = signedPack(stickers, { "a.webp": "one", "b-2.png": "two" }, publisher);
  const installed = await install(cats, { files, root });
  expect(installed).toEqual({ id: "cats", name: "Cats", files: 2 });
  expect(fromUtf8(await files.read(`${root}/stickers/cats/b-2.png`))).toBe("two");

  const faces = signedPack(reactions, { "ann.webp": "face", "clap.webp": "frames" }, publisher);
  await install(faces, { files, root });
  // The manifest isn't among the files that were packed: the install writes it for reactions,
  // where loading needs it.
  const manifest = JSON.parse(fromUtf8(await files.read(`${root}/stickers/faces/manifest.json`)));
  expect(manifest).toMatchObject(reactions);
});

test("a version replaces the other as a whole, also when it is cut off, and isn't taken for another pack", async () => {
  const { files, root } = await home();
  const read = async (name: string) => fromUtf8(await files.read(`${root}/stickers/faces/${name}`));
  // The picture's text carries the version, so that a mix of old files and new manifest would
  // show.
  const version = (n: number) =>
    signedPack({ ...reactions, version: n }, { "ann.webp": `face ${n}`, "clap.webp": "frames" }, publisher);
  const plain = signedPack({ id: "faces", name: "Faces" }, { "a.webp": "one" }, publisher);
  await install(version(1), { files, root });

  // Each operation on the disk in turn is the one at which the program is killed.
  for (let left = 0, done = false; !done; left++) {
    // Each round starts from a whole version 1, whatever the last one left behind.
    await install(version(1), { files, root });
    let killed = false;
    const until = new Proxy(files, {
      get: (all, name: keyof typeof files) =>
        typeof all[name] !== "function"
          ? all[name]
          : (...args: never[]) => {
              // With left at 2, two calls pass and the third is refused. From then on killed stays
              // true and every later call fails too, as nothing more runs in a program that has
              // died.
              killed ||= left-- === 0;
              return killed
                ? Promise.reject(new Error("killed"))
                : Reflect.apply(all[name] as CallableFunction, all, args);
            },
    });
    // The proxy counts left down, so the step is kept aside and put back for the loop to go on
    // from.
    const step = left;
    await install(version(2), { files: until, root }).then(
      () => (done = !killed),
      () => {},
    );
    left = step;
    // Uses the plain files again, like a new start of the program.
    expect(await finishInstalls({ files, root })).toEqual(["faces"]);
    // Either version may have won, but picture and manifest must come from the same one.
    expect(await read("ann.webp")).toBe(`face ${JSON.parse(await read("manifest.json")).version}`);
  }

  // A rightly signed pack is still refused when its version isn't the promised one.
  await expect(install(version(1), { files, root }, { id: "faces", version: 2 })).rejects.toThrow(
    "another pack",
  );
  // The id fits, but plain stickers can't stand in for a promised reaction pack.
  await expect(install(plain, { files, root }, { id: "faces", version: 1 })).rejects.toThrow("another pack");
  // Without a promise the same pack is taken, and nothing of the reactions stays, not even
  // manifest.json.
  await install(plain, { files, root });
  expect((await files.list(`${root}/stickers/faces`)).map(({ name }) => name)).toEqual(["a.webp"]);
});

/**
 * Four bytes long, so o 0 with l 4 just fits, while o 1 with l 4 is refused as out of bounds.
 */
const body = utf8("four");
/**
 * Writes the list of files by hand, so that it can disagree with the body and still be rightly
 * signed.
 */
const listing = (entry: object) => signedPayload({ ...stickers, files: [entry] }, body, publisher);
const good = listing({ n: "a.webp", o: 0, l: 4 });
const forged =
  "Signature check failed — this pack was not published by Velmura, or it was modified after it was.";

test.each<[string, Uint8Array, string]>([
  ["74 bytes", good.subarray(0, 74), "Not a Velmura sticker pack"],
  ["another magic", good.with(6, 13), "Not a Velmura sticker pack"],
  ["a changed payload", good.with(-1, 0), forged],
  ["a changed signature", good.with(20, (good[20] as number) ^ 1), forged],
  ["a header past the end", signedPayload("{}", utf8(""), publisher, 3), "Corrupt pack (manifest length)"],
  ["no JSON", signedPayload("{", body, publisher), "Corrupt pack (manifest)"],
  [
    "an id in capitals",
    signedPack({ id: "Cats", name: "Cats" }, { "a.webp": "" }, publisher),
    "Corrupt pack (manifest)",
  ],
  [
    "a language",
    signedPack({ kind: "lang" }, { "strings.json": "{}" }, publisher),
    "This is a language pack, not stickers.",
  ],
  ["an empty file", listing({ n: "a.webp", o: 0, l: 0 }), "Corrupt pack (file bounds)"],
  ["a file past the end", listing({ n: "a.webp", o: 1, l: 4 }), "Corrupt pack (file bounds)"],
  ["a file outside", listing({ n: "../a.png", o: 0, l: 4 }), "Corrupt pack (file bounds)"],
  [
    "a missing face",
    signedPack(reactions, { "clap.webp": "x" }, publisher),
    "Corrupt reaction pack (face ann.webp missing)",
  ],
  [
    "a wrong manifest",
    signedPack({ ...reactions, version: 0 }, { "a.webp": "x" }, publisher),
    "Corrupt reaction pack (bad pack version)",
  ],
])("a pack with %s is refused", async (_, pack, problem) => {
  // Each case gets an empty folder of its own, so none depends on what another left.
  await expect(install(pack, await home())).rejects.toThrow(problem);
});
