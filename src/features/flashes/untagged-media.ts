import { boxesIn, type Mp4Box } from "#records/media/mp4-boxes.ts";

/** What players skip. */
const free = Uint8Array.from("free", (letter) => letter.charCodeAt(0));

/**
 * The same MP4 without what the device noted beside pictures and sound, such as the place where they were recorded. Players don't
 * need it. It is overwritten where it lies: were it cut out, the rest would no longer be where the file says. Any other file is
 * given back as it is.
 */
export function untagged(media: Uint8Array): Uint8Array {
  const file = new DataView(media.buffer, media.byteOffset, media.length);
  let copy: Uint8Array | undefined;
  // One after the other: somebody's file may have millions of them.
  for (const { content, whole } of tagsIn(file, "moov", "trak")) {
    copy ??= new Uint8Array(media);
    const start = whole.byteOffset - media.byteOffset;
    copy.set(free, start + 4);
    copy.fill(0, content.byteOffset - media.byteOffset, start + whole.byteLength);
  }
  return copy ?? media;
}

/** Phones write them for the whole recording or for one of its tracks, and some cameras at the top of the file. */
function* tagsIn(parent: DataView, next?: string, ...deeper: string[]): Generator<Mp4Box> {
  for (const box of boxesIn(parent))
    if (box.type === "udta" || box.type === "meta") yield box;
    else if (box.type === next) yield* tagsIn(box.content, ...deeper);
}
