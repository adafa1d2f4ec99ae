/*
 * Publishes learning videos with an index that vouches for them. Each file named in the catalog is
 * checked, copied and measured, its size and digest are written into the catalog's own objects,
 * and the completed catalog is signed and put in place last.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { asObject, asObjects } from "#core/json.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { learnBase, learnLabel } from "#features/help/learn/learn-index.ts";
import { sha256Hex } from "#features/updates/manifest-signature.ts";
import { type PublishedFolder, readJsonFile } from "./published-folder.ts";

/** Publishes the videos and posters that the folder's catalog.json names, and the catalog with their sizes and digests. */
export async function publishVideos(to: PublishedFolder, folder: string): Promise<string> {
  async function publishFile(name: unknown): Promise<[bytes: number, sha256: string]> {
    // The pattern allows no slash and no dot but the one before the ending, so a name can't lead
    // out of the folder.
    if (typeof name !== "string" || !/^[a-z0-9-]{1,48}-v\d{1,3}\.(mp4|webp)$/.test(name))
      throw new Error(`${name} isn't named like intro-dark-v1.mp4 or intro-dark-v1.webp.`);
    const content = await readFile(join(folder, name));
    // Exactly 16,777,216 bytes still pass.
    if (content.length > 16 * 2 ** 20) throw new Error(`${name} is larger than 16 MB.`);
    await to.put(`${learnBase}/${name}`, content);
    return [content.length, sha256Hex(content)];
  }

  const written = await readJsonFile(join(folder, "catalog.json"));
  const videos = asObjects(written.videos);
  for (const { files } of videos) {
    // A video without files adds nothing here and stays in the catalog.
    for (const rendition of asObjects(Object.values(asObject(files) ?? {}))) {
      // Changes the objects inside written, which is how the values get into the catalog below.
      [rendition.bytes, rendition.sha256] = await publishFile(rendition.file);
      [rendition.poster_bytes, rendition.poster_sha256] = await publishFile(rendition.poster);
    }
  }
  // The catalog's own fields come last, so a "v" or "env" in it wins over these defaults.
  const catalog = utf8(JSON.stringify({ v: 1, env: "beta", ...written }));
  // The label ties the signature to this use, so it can't pass for one over other content.
  const sig = toBase64(to.sign(concatBytes(learnLabel, catalog)));
  await to.put(`${learnBase}/index.json`, JSON.stringify({ v: 1, catalog: toBase64(catalog), sig }));
  return `the index of ${videos.length} videos`;
}
