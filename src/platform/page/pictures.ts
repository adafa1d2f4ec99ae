/*
 * Makes thumbnails and decodes animations in the page, and hands the other picture work to three
 * module workers. Both local paths end in bitmaps or canvases whose memory is released by hand,
 * also when decoding fails.
 */
import type { Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { type FrameChoice, type Pictures, PlatformError } from "../platform.ts";
import type { GifJobs } from "./codecs/gif-worker.ts";
import type { HeicJobs } from "./codecs/heic-worker.ts";
import type { PictureJobs } from "./codecs/picture-worker.ts";
import { jobsIn } from "./codecs/worker-job.ts";

const pictureJob = jobsIn<PictureJobs>(
  () => new Worker(new URL("./codecs/picture-worker.ts", import.meta.url), { type: "module" }),
);
const gifJob = jobsIn<GifJobs>(
  () => new Worker(new URL("./codecs/gif-worker.ts", import.meta.url), { type: "module" }),
);
const heicJob = jobsIn<HeicJobs>(
  () => new Worker(new URL("./codecs/heic-worker.ts", import.meta.url), { type: "module" }),
);

export const pagePictures: Pictures = {
  async thumbnail(picture, size, edge) {
    const decoded = await createImageBitmap(new Blob([picture as BlobPart]));
    const canvas = new OffscreenCanvas(size, size);
    const context = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
    context.imageSmoothingQuality = "high";
    // The clip has to be set before the drawing, and its path is in pixels of the finished square.
    if (edge) context.clip(new Path2D(edge));
    // The shorter side fills the square and the longer one is cut equally at both ends: 400 by 300
    // at size 100 is drawn 133.3 wide, starting at -16.7.
    const scale = size / Math.min(decoded.width, decoded.height);
    const width = decoded.width * scale;
    const height = decoded.height * scale;
    context.drawImage(decoded, (size - width) / 2, (size - height) / 2, width, height);
    decoded.close();
    const png = await canvas.convertToBlob({ type: "image/png" });
    return new Uint8Array(await png.arrayBuffer());
  },

  fromHeic: (file, mostPixels) => heicJob("fromHeic", [file, mostPixels]),
  scaled: (picture, how) => pictureJob("scaled", [picture, how]),
  cropped: (picture, part, how) => pictureJob("cropped", [picture, part, how]),
  painted: (how) => pictureJob("painted", [how]),
  frames: decodeFrames,
  gif: (picture, how) => gifJob("gif", [picture, how]),
};

/** The decoder works beside the page's thread. A browser without one shows the first frame. */
async function decodeFrames(picture: Picture, { longest, most }: FrameChoice): Promise<ImageBitmap[]> {
  // A picture whose header can't be read counts as 1 by 1, so its frames come out that small.
  const { height = 1, type = "", width = 1 } = readPictureHeader(picture) ?? {};
  const scale = Math.min(1, longest / Math.max(width, height));
  // Never enlarged, and never without a side: 1000 by 4 with a longest side of 50 gives 50 by 0.2,
  // which is raised to 50 by 1.
  const size: ImageBitmapOptions = {
    resizeWidth: Math.max(1, Math.round(width * scale)),
    resizeHeight: Math.max(1, Math.round(height * scale)),
    resizeQuality: "medium",
  };
  if (!("ImageDecoder" in globalThis))
    return [await createImageBitmap(new Blob([picture as BlobPart]), size)];
  const decoder = new ImageDecoder({ data: picture as Uint8Array<ArrayBuffer>, type });
  const frames: ImageBitmap[] = [];
  try {
    await decoder.tracks.ready;
    // The frame count is known only once the tracks are ready. Without a selected track one frame
    // is tried.
    const count = Math.min(most, decoder.tracks.selectedTrack?.frameCount ?? 1);
    for (let frameIndex = 0; frameIndex < count; frameIndex++) {
      const { image } = await decoder.decode({ frameIndex });
      frames.push(await createImageBitmap(image, size).finally(() => image.close()));
    }
    return frames;
  } catch (error) {
    // The caller gets all the frames or none, so those already decoded are closed here.
    for (const frame of frames) frame.close();
    throw new PlatformError("damaged", String(error));
  } finally {
    decoder.close();
  }
}
