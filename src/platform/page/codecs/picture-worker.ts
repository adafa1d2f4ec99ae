/*
 * Scales, crops and paints pictures in a worker, on canvases that are off the page. Each job
 * decodes the bytes to a bitmap first. Scaling and cropping then share `encode`, which draws a
 * part of the bitmap at the wanted size, while painting lays a picture over a gradient and always
 * gives a PNG.
 */
import type { Picture } from "#records/media/picture.ts";
import type { Cropping, Painting, Rectangle, ScaledPicture, Scaling } from "../../platform.ts";
import { serveJobs } from "./worker-job.ts";

const jobs = {
  async scaled(picture: Picture, { longest, ...format }: Scaling): Promise<ScaledPicture> {
    const decoded = await decode(picture);
    const { width, height } = decoded;
    // Never enlarges. With a `longest` of 1600, 4000 × 3000 is scaled by 0.4 to 1600 × 1200, and
    // 800 × 600 stays.
    const scale = Math.min(1, longest / Math.max(width, height));
    const size = { width: width * scale, height: height * scale };
    return encode(decoded, { x: 0, y: 0, width, height }, { ...format, size });
  },

  async cropped(picture: Picture, part: Rectangle, how: Cropping): Promise<Uint8Array> {
    return (await encode(await decode(picture), part, how)).bytes;
  },

  async painted({ ground, height, picture, width }: Painting): Promise<Uint8Array> {
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
    const fill = context.createLinearGradient(0, 0, width, height);
    // Spreads the colours evenly: three lie at 0, 0.5 and 1. The `Math.max` keeps a single colour
    // from dividing 0 by 0.
    for (const [at, colour] of ground.entries())
      fill.addColorStop(at / Math.max(1, ground.length - 1), colour);
    context.fillStyle = fill;
    context.fillRect(0, 0, width, height);
    if (picture) {
      const decoded = await decode(picture.bytes);
      // At a zoom of 1 the whole picture just fits inside the canvas.
      const scale = Math.min(width / decoded.width, height / decoded.height) * picture.zoom;
      const size = { width: decoded.width * scale, height: decoded.height * scale };
      // Offsets count from the centre, and both in canvas widths: 0.1 on a width of 1000 moves the
      // picture by 100 pixels.
      const x = width / 2 + picture.x * width - size.width / 2;
      const y = height / 2 + picture.y * width - size.height / 2;
      context.imageSmoothingQuality = "high";
      context.drawImage(decoded, x, y, size.width, size.height);
    }
    return new Uint8Array(await (await canvas.convertToBlob({ type: "image/png" })).arrayBuffer());
  },
};

function decode(picture: Picture): Promise<ImageBitmap> {
  return createImageBitmap(new Blob([picture as BlobPart]));
}

async function encode(
  decoded: ImageBitmap,
  part: Rectangle,
  { quality, size = part, type }: Cropping,
): Promise<ScaledPicture> {
  // A very thin picture could round to 0, and an empty canvas can't be encoded.
  const width = Math.max(1, Math.round(size.width));
  const height = Math.max(1, Math.round(size.height));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
  // JPEG has no transparency, and clear areas would turn black.
  if (type === "image/jpeg") {
    context.fillStyle = "white";
    context.fillRect(0, 0, width, height);
  }
  context.imageSmoothingQuality = "high";
  context.drawImage(decoded, part.x, part.y, part.width, part.height, 0, 0, width, height);
  const encoded = await canvas.convertToBlob({ type, quality: quality / 100 });
  return { bytes: new Uint8Array(await encoded.arrayBuffer()), width, height };
}

export type PictureJobs = typeof jobs;
serveJobs(jobs);
