/*
 * Packs the built program into an archive and announces it in the signed manifest. publishRelease
 * reads the notes and makes the archive, publishPackage stores it and merges the new build into
 * the manifest that is already there, and publishManifest writes the manifest and its signature
 * file.
 */
import { readFile } from "node:fs/promises";
import { buffer } from "node:stream/consumers";
import { create } from "tar";
import type { Build } from "#build";
import { asObjects } from "#core/json.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { manifestPath } from "#features/updates/manifest.ts";
import { sha256Hex } from "#features/updates/manifest-signature.ts";
import type { PublishedFolder } from "./published-folder.ts";

interface Release {
  build: Pick<Build, "number" | "platform">;
  /** Devices take a package only from the origin at which they found the manifest. */
  origin: string;
}

/**
 * Relative to the program's folder, which is the archive's working directory.
 */
const parts = ["package.json", "package-lock.json", "dist/node", "dist/page"];

/** Publishes the built program in that folder. */
export async function publishRelease(
  to: PublishedFolder,
  notesFile: string,
  { program, ...release }: Release & { program: string },
): Promise<string> {
  // The first line with text becomes the title and the others the notes; blank lines are dropped.
  const lines = (await readFile(notesFile, "utf8")).split("\n").map((line) => line.trim());
  // The portable option leaves out metadata that belongs to this computer, such as the owner of a
  // file.
  const archive = await buffer(create({ cwd: program, gzip: true, portable: true }, parts));
  await publishPackage(to, archive, lines.filter(Boolean), release);
  return `build ${release.build.number}`;
}

/** The package goes first, so that no manifest names one that isn't there. */
export async function publishPackage(
  to: PublishedFolder,
  archive: Uint8Array,
  [title = "", ...notes]: string[],
  { build: { number: build, platform }, origin }: Release,
): Promise<void> {
  // Entries for other platforms are carried over from here, so releasing for one doesn't remove
  // the rest.
  const before = await to.read(manifestPath);
  const path = `/downloads/Velmura-${build}.apk`;
  await to.put(path, archive);
  // In units of 2^20 bytes with one decimal: 13,000,000 bytes give 12.4.
  const size_mb = Number((archive.length / 2 ** 20).toFixed(1));
  // Publishing the same build number again replaces its notes instead of listing them twice, and
  // puts them first.
  await publishManifest(to, {
    ...before,
    [platform]: { build, url: origin + path, sha256: sha256Hex(archive), size_mb },
    notes: [{ build, title, notes }, ...asObjects(before.notes).filter((entry) => entry.build !== build)],
  });
}

export async function publishManifest(to: PublishedFolder, content: object): Promise<void> {
  // Turned into bytes once, since the digest, the signature and the file must all cover the very
  // same ones.
  const manifest = utf8(JSON.stringify(content, undefined, 2));
  const key = toBase64(to.key.pub);
  const sig = toBase64(to.sign(manifest));
  await to.put(manifestPath, manifest);
  await to.put(
    `${manifestPath}.sig`,
    JSON.stringify({ v: 1, alg: "ed25519", key, sha256: sha256Hex(manifest), sig }),
  );
}
