import decodeQR from "qr/decode.js";
import type { Picture } from "#records/media/picture.ts";
import { serveJobs } from "./worker-job.ts";

/**
 * The most pixels of the longer side, one after the other: a code that fills the picture is found soonest in a small one, and
 * a small code in the picture of a whole window only in a large one.
 */
const sizes = [700, 1400, 2800];

const jobs = {
  async read(from: Picture | ImageBitmap): Promise<string | undefined> {
    const picture =
      from instanceof ImageBitmap ? from : await createImageBitmap(new Blob([from as BlobPart]));
    const longer = Math.max(picture.width, picture.height);
    try {
      for (const [at, size] of sizes.entries()) {
        if (at > 0 && longer <= (sizes[at - 1] as number)) return undefined;
        const text = codeIn(picture, Math.min(1, size / longer));
        if (text !== undefined) return text;
      }
      return undefined;
    } finally {
      picture.close();
    }
  },
};

function codeIn(picture: ImageBitmap, scale: number): string | undefined {
  const width = Math.max(1, Math.round(picture.width * scale));
  const height = Math.max(1, Math.round(picture.height * scale));
  const context = new OffscreenCanvas(width, height).getContext("2d") as OffscreenCanvasRenderingContext2D;
  // What is transparent in a picture is paper.
  context.fillStyle = "white";
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = "high";
  context.drawImage(picture, 0, 0, width, height);
  try {
    return decodeQR({ width, height, data: context.getImageData(0, 0, width, height).data });
  } catch {
    // The library throws for whatever has no code in it.
    return undefined;
  }
}

export type CodeJobs = typeof jobs;
serveJobs(jobs);
