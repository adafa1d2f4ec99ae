import { type Pictures, PlatformError } from "#platform/platform.ts";
import { pictureFrom } from "#ui/choose-picture.ts";

/** The largest picture that the service takes. */
export const mostInPicture = 2 << 20;

const longest = 1600;

/**
 * A picture as it may go public: upright, no larger than it has to be, and without the place, time and camera that its file
 * named. Nothing for what can't be decoded or stays too large.
 */
export async function prepareEchoImage(
  pictures: Pictures,
  bytes: Uint8Array,
): Promise<Uint8Array | undefined> {
  try {
    const picture = await pictureFrom({ pictures }, bytes);
    if (!picture) return undefined;
    for (const quality of [80, 70, 60, 50]) {
      const scaled = await pictures.scaled(picture, { longest, quality, type: "image/jpeg" });
      if (scaled.bytes.length <= mostInPicture) return scaled.bytes;
    }
  } catch (error) {
    if (!isUnfit(error)) throw error;
  }
  return undefined;
}

/** Whether the file is at fault, or a machine that can't read it: without a window, nothing decodes pictures. */
export function isUnfit(error: unknown): boolean {
  return error instanceof PlatformError && ["damaged", "not-available"].includes(error.code);
}
