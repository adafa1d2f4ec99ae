import type { Platform } from "#platform/platform.ts";
import { admitPicture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { withoutMetadata } from "#records/media/picture-metadata.ts";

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
