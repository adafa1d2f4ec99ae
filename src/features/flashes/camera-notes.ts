import { boxesIn } from "#records/media/mp4-boxes.ts";

/**
 * The same video or sound without what the device noted in it, above all where it was recorded. The notes become empty space of
 * the same size, so everything else stays where players look for it.
 */
export function withoutCameraNotes(bytes: Uint8Array): Uint8Array {
  const clean = bytes.slice();
  const file = new DataView(clean.buffer);
  const movies = [...boxesIn(file)].filter(({ type }) => type === "moov").map(({ content }) => content);
  const inside = movies.flatMap((movie) => [...boxesIn(movie)]);
  const tracks = inside.filter(({ type }) => type === "trak").map(({ content }) => content);
  for (const { content, rename, type } of [...inside, ...tracks.flatMap((track) => [...boxesIn(track)])]) {
    if (type !== "udta" && type !== "meta") continue;
    rename("free");
    new Uint8Array(content.buffer, content.byteOffset, content.byteLength).fill(0);
  }
  return clean;
}
