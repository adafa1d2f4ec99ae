import { toBase64 } from "#crypto/primitives/encoding.ts";
import { largestWirePoster } from "#features/messaging/kinds/media-body.ts";
import type { Pictures } from "#platform/platform.ts";
import type { Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";

/** Tried in this order, until the JPEG is small enough. */
const ladder = [
  { width: 320, quality: 55 },
  { width: 320, quality: 40 },
  { width: 240, quality: 40 },
  { width: 160, quality: 35 },
];

/** A poster small enough to travel in a video's message, in base64. Nothing when none can be made: the video goes without. */
export async function wirePosterFrom(pictures: Pictures, poster: Picture): Promise<string | undefined> {
  const size = readPictureHeader(poster);
  if (!size) return undefined;
  for (const { quality, width } of ladder) {
    const longest = Math.max(width, Math.floor((width * size.height) / size.width));
    const scaled = await pictures
      .scaled(poster, { longest, quality, type: "image/jpeg" })
      .catch(() => undefined);
    if (!scaled) return undefined;
    if (scaled.bytes.length <= largestWirePoster) return toBase64(scaled.bytes);
  }
  return undefined;
}
