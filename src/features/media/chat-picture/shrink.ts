import { type Pictures, PlatformError } from "#platform/platform.ts";
import { admitPicture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";

const scaling = { longest: 1600, quality: 82, type: "image/jpeg" } as const;

/** More than a JPEG of that size needs. Nothing larger is fetched. */
export const mostBytes = 4 << 20;

/** Nothing for what can't be decoded. */
export async function shrinkChatPicture(
  pictures: Pictures,
  bytes: Uint8Array,
): Promise<Uint8Array | undefined> {
  const picture = admitPicture(bytes, "chosen");
  try {
    return picture && (await pictures.scaled(picture, scaling)).bytes;
  } catch (error) {
    if (error instanceof PlatformError && error.code === "damaged") return undefined;
    throw error;
  }
}

/** Whether a picture's sender has shrunk it already. Encoding it again would only cost quality, and can't be done without a window. */
export function isShrunk(bytes: Uint8Array): boolean {
  const header = readPictureHeader(bytes);
  if (header?.type !== scaling.type || bytes.length > mostBytes) return false;
  return Math.max(header.width, header.height) <= scaling.longest;
}
