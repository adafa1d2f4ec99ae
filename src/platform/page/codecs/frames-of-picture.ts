import type { Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";

const movingTypes = ["image/gif", "image/png", "image/webp"];
/** A small file can hold thousands of large frames, each of which is made from the one before. What is sent waits for it. */
const patience = 5_000;
/** Microseconds. What a short picture shows for less isn't looked for: each frame takes as long to judge as a photo. */
const brief = 1_000_000;
const fewest = 4;

interface Seen {
  readonly index: number;
  /** In microseconds. */
  readonly start: number;
  readonly end: number;
}

/**
 * The first frame of a picture, and of one that moves at most so many from all over its playing time. Without a decoder for
 * frames, as in Safari, there's only the first.
 */
export async function* framesOf(picture: Picture, most: number): AsyncGenerator<ImageBitmap> {
  yield await createImageBitmap(new Blob([picture as BlobPart]));
  const { type = "" } = readPictureHeader(picture) ?? {};
  if (!("ImageDecoder" in self) || !movingTypes.includes(type)) return;
  const decoder = new ImageDecoder({ data: picture as Uint8Array<ArrayBuffer>, type });
  const late = setTimeout(() => decoder.close(), patience);
  try {
    await Promise.all([decoder.tracks.ready, decoder.completed]);
    const { frameCount = 1 } = decoder.tracks.selectedTrack ?? {};
    const seen: Seen[] = [];
    let index = frameCount > 1 ? 0 : undefined;
    while (index !== undefined && seen.length < most) {
      // A frame that was cut off is shown as far as it goes.
      const { image } = await decoder.decode({ frameIndex: index, completeFramesOnly: false });
      seen.push({ index, start: image.timestamp, end: image.timestamp + (image.duration ?? 0) });
      const frame = index > 0 && (await createImageBitmap(image));
      image.close();
      if (frame) yield frame;
      index = seen.length === 1 ? frameCount - 1 : amidLongestGap(seen);
    }
  } catch {
    // The rest is broken, or takes too long. What there was counts.
  } finally {
    clearTimeout(late);
    decoder.close();
  }
}

/** Halving the time that nothing was seen of soon finds what stays for most of it, also among thousands of frames. */
function amidLongestGap(seen: Seen[]): number | undefined {
  seen.sort((one, other) => one.index - other.index);
  const gaps = seen.slice(1).map((after, at) => {
    const before = seen[at] as Seen;
    const frames = after.index - before.index - 1;
    const named = after.start - before.end;
    return {
      frames,
      // A frame that names a hundredth of a second or less is shown for a tenth.
      length: named > frames * 10_000 ? named : frames * 100_000,
      middle: before.index + Math.ceil(frames / 2),
    };
  });
  const [longest] = gaps.filter(({ frames }) => frames > 0).sort((one, other) => other.length - one.length);
  return longest && (longest.length >= brief || seen.length < fewest) ? longest.middle : undefined;
}
