import type { Platform } from "#platform/platform.ts";
import { admitPicture, largestPhoto } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { withoutMetadata } from "#records/media/picture-metadata.ts";
import { untagged } from "#records/media/untagged-media.ts";

/** The box that says what is in a film has some bytes for each picture. A longer one is no film's. */
const longestBox = 256 << 20;

/**
 * A picture as it may leave: without what its file tells of where, when and by what it was taken. Fails with "damaged" for one
 * that nobody could open.
 */
export async function unmarked(
  { pictures }: Pick<Platform, "pictures">,
  bytes: Uint8Array,
): Promise<Uint8Array> {
  const picture = admitPicture(bytes, "message");
  if (!picture) return bytes;
  const header = readPictureHeader(picture);
  const type = header?.type === "image/png" || header?.type === "image/webp" ? header.type : "image/jpeg";
  return (
    withoutMetadata(picture) ??
    (await pictures.scaled(picture, { longest: Number.POSITIVE_INFINITY, quality: 95, type })).bytes
  );
}

/**
 * Takes out of a photo's file what tells where, when and by what it was taken, for one that is too large to go as a picture and leaves as a
 * file.
 */
export async function unmarkPhoto({ files }: Pick<Platform, "files">, path: string): Promise<void> {
  const { size = 0 } = (await files.stat(path)) ?? {};
  const plain = size <= largestPhoto ? withoutMetadata(await files.read(path)) : undefined;
  if (plain) await files.write(path, plain);
}

/** Takes the same out of a film, or of any other MP4, where it lies. Pictures and sound never come into memory. */
export async function unmarkFilm({ files }: Pick<Platform, "files">, path: string): Promise<void> {
  const file = await files.open(path, "change");
  try {
    for (let at = 0; at + 16 <= file.size; ) {
      const head = new DataView(new Uint8Array(await file.read(at, 16)).buffer);
      const stated = head.getUint32(0);
      const size = stated === 1 ? Number(head.getBigUint64(8)) : stated || file.size - at;
      if (size < 8 || size > file.size - at) return;
      if (/^(moov|meta|udta)$/.test(textOf(head))) {
        const box = await file.read(at, Math.min(size, longestBox));
        const plain = untagged(box);
        if (plain !== box) await file.write(at, plain);
      }
      at += size;
    }
  } finally {
    await file.close();
  }
}

function textOf(head: DataView): string {
  return String.fromCharCode(...new Uint8Array(head.buffer, 4, 4));
}
