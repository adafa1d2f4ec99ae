import type { Picture } from "#records/picture.ts";
import type { Cropping, Rectangle, ScaledPicture, Scaling } from "../../platform.ts";
import { serveJobs } from "./worker-job.ts";

const jobs = {
  async scaled(picture: Picture, { longest, ...format }: Scaling): Promise<ScaledPicture> {
    const decoded = await decode(picture);
    const { width, height } = decoded;
    const scale = Math.min(1, longest / Math.max(width, height));
    const size = { width: width * scale, height: height * scale };
    return encode(decoded, { x: 0, y: 0, width, height }, { ...format, size });
  },

  async cropped(picture: Picture, part: Rectangle, how: Cropping): Promise<Uint8Array> {
    return (await encode(await decode(picture), part, how)).bytes;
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
  const width = Math.max(1, Math.round(size.width));
  const height = Math.max(1, Math.round(size.height));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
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
