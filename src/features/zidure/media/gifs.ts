import type { Pictures } from "#platform/platform.ts";
import { admitPicture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { isUnfit, mostInPicture } from "./prepare-echo-image.ts";

const longest = 480;

/** Whether this is a GIF, by its first bytes, whatever its file is called. */
export function isGifBytes(bytes: Uint8Array): boolean {
  return bytes.length >= 7 && /^GIF8[79]a$/.test(String.fromCharCode(...bytes.subarray(0, 6)));
}

/** A GIF as it may go public: no larger than it has to be, and moving. Nothing for what isn't one or stays too large. */
export async function echoGifClean(pictures: Pictures, bytes: Uint8Array): Promise<Uint8Array | undefined> {
  const gif = readPictureHeader(bytes)?.type === "image/gif" && admitPicture(bytes, "chosen");
  if (!gif) return undefined;
  try {
    return await pictures.gif(gif, { longest, mostBytes: mostInPicture });
  } catch (error) {
    if (isUnfit(error)) return undefined;
    throw error;
  }
}
