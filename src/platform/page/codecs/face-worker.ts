/*
 * Does the pixel work on face photos in a worker: cutting out, drawing a mask and finding
 * landmarks. Encoded pictures are decoded, then scaled down and read as pixels by one shared
 * helper, which uses up the bitmap it is given.
 */
import type { Picture } from "#records/media/picture.ts";
import type { FaceChoice } from "../../platform.ts";
import { toonify } from "./toon.ts";
import { serveJobs } from "./worker-job.ts";

const jobs = {
  async cut(photo: Picture, { longest, mask, toon }: FaceChoice): Promise<ImageBitmap> {
    const decoded = await decode(photo);
    const shape = mask && (await decode(mask));
    // Compared before pixelsOf closes both. Equal sizes also scale equally, so one index means the
    // same pixel in photo and mask.
    if (shape && (shape.width !== decoded.width || shape.height !== decoded.height))
      throw new Error("the mask has another size than the photo");
    const pixels = pixelsOf(decoded, longest);
    if (toon) toonify(pixels);
    const alpha = shape && pixelsOf(shape, longest).data;
    // The mask's red value becomes the photo's alpha: white (255) keeps a pixel, black (0) hides
    // it, and grey leaves it partly transparent.
    if (alpha) for (let at = 0; at < alpha.length; at += 4) pixels.data[at + 3] = alpha[at] as number;
    return createImageBitmap(pixels);
  },

  async mask(outline: readonly { x: number; y: number }[], side: number): Promise<Uint8Array> {
    const canvas = new OffscreenCanvas(side, side);
    const pen = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
    // The fill is still the default black, so all outside the outline is hidden.
    pen.fillRect(0, 0, side, side);
    pen.filter = "blur(2px)";
    pen.fillStyle = "white";
    // On an empty path the first lineTo only sets the start, and fill closes the shape. Fewer than
    // three points enclose nothing and leave the mask black.
    for (const { x, y } of outline) pen.lineTo(x, y);
    pen.fill();
    return new Uint8Array(await (await canvas.convertToBlob({ type: "image/png" })).arrayBuffer());
  },

  /** The detector is as large as the rest of the program, so it is loaded only here. */
  async landmarks(photo: Picture): Promise<Record<string, unknown> | undefined> {
    const { findLandmarks } = await import("./face-landmarks.ts");
    return findLandmarks(pixelsOf(await decode(photo), 1024));
  },
};

function decode(picture: Picture): Promise<ImageBitmap> {
  return createImageBitmap(new Blob([picture as BlobPart]));
}

function pixelsOf(decoded: ImageBitmap, longest: number): ImageData {
  // Never enlarges. With 1024 as the longest side, 4000 by 3000 becomes 1024 by 768; a very narrow
  // picture keeps at least one pixel.
  const scale = Math.min(1, longest / Math.max(decoded.width, decoded.height));
  const width = Math.max(1, Math.round(decoded.width * scale));
  const height = Math.max(1, Math.round(decoded.height * scale));
  const pen = new OffscreenCanvas(width, height).getContext("2d") as OffscreenCanvasRenderingContext2D;
  pen.imageSmoothingQuality = "high";
  pen.drawImage(decoded, 0, 0, width, height);
  // Frees the bitmap's memory at once; the caller can't draw or measure it afterwards.
  decoded.close();
  return pen.getImageData(0, 0, width, height);
}

export type FaceJobs = typeof jobs;
serveJobs(jobs);
