import { utf8 } from "#crypto/primitives/encoding.ts";
import { boxesIn, type Mp4Box } from "./mp4-boxes.ts";

/** What players skip. */
const free = utf8("free");

/** A film has some for each second at most, and millions of empty ones would keep the window waiting. */
const mostBoxes = 50_000;

/**
 * An MP4 without what the device noted beside pictures and sound, such as the place where they were recorded. Players don't need it. It is
 * overwritten where it lies: were it cut out, the rest would no longer be where the file says. Any other file is given back as it is.
 */
export function untagged(media: Uint8Array): Uint8Array {
  const file = new DataView(media.buffer, media.byteOffset, media.length);
  let copy: Uint8Array | undefined;
  for (const { content, whole } of tagsIn(file, { left: mostBoxes }, "moov", "trak")) {
    copy ??= new Uint8Array(media);
    const start = whole.byteOffset - media.byteOffset;
    copy.set(free, start + 4);
    copy.fill(0, content.byteOffset - media.byteOffset, start + whole.byteLength);
  }
  return copy ?? media;
}

/** Phones write them for the whole recording or for one of its tracks, and some cameras at the top of the file. */
function* tagsIn(
  parent: DataView,
  boxes: { left: number },
  next?: string,
  ...deeper: string[]
): Generator<Mp4Box> {
  for (const box of boxesIn(parent)) {
    if (boxes.left-- <= 0) return;
    if (box.type === "udta" || box.type === "meta") yield box;
    else if (box.type === next) yield* tagsIn(box.content, boxes, ...deeper);
  }
}
