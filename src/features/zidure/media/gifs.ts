import type { Pictures } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { isUnfit, mostInPicture } from "./prepare-echo-image.ts";

const longest = 480;

/** By its first bytes, whatever its file is called. */
export function isGifBytes(bytes: Uint8Array): boolean {
  return bytes.length >= 7 && /^GIF8[79]a$/.test(String.fromCharCode(...bytes.subarray(0, 6)));
}

/** A GIF as it may go public: no larger than it has to be, and moving. Nothing for what isn't one or stays too large. */
export async function echoGifClean(pictures: Pictures, bytes: Uint8Array): Promise<Uint8Array | undefined> {
  const gif = admitGif(bytes);
  return gif && unlessUnfit(pictures.gif(gif, { longest, mostBytes: mostInPicture }));
}

/** Nothing when it can't be decoded. */
export async function gifCheckFrames(
  pictures: Pictures,
  bytes: Uint8Array,
  most: number,
): Promise<readonly Uint8Array[]> {
  const gif = admitGif(bytes);
  return (gif && (await unlessUnfit(pictures.stills(gif, { most, quality: 85 })))) ?? [];
}

function admitGif(bytes: Uint8Array): Picture | undefined {
  return readPictureHeader(bytes)?.type === "image/gif" ? admitPicture(bytes, "chosen") : undefined;
}

async function unlessUnfit<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    if (isUnfit(error)) return undefined;
    throw error;
  }
}
