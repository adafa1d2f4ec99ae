import type { Picture } from "#records/picture.ts";
import type { ScaledPicture, Scaling } from "../../platform.ts";
import { serveJobs } from "./worker-job.ts";

const jobs = {
  async scaled(picture: Picture, { longest, quality, type }: Scaling): Promise<ScaledPicture> {
    const decoded = await createImageBitmap(new Blob([picture as BlobPart]));
    const scale = Math.min(1, longest / Math.max(decoded.width, decoded.height));
    const width = Math.max(1, Math.round(decoded.width * scale));
    const height = Math.max(1, Math.round(decoded.height * scale));
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
    if (type === "image/jpeg") {
      context.fillStyle = "white";
      context.fillRect(0, 0, width, height);
    }
    context.imageSmoothingQuality = "high";
    context.drawImage(decoded, 0, 0, width, height);
    const encoded = await canvas.convertToBlob({ type, quality: quality / 100 });
    return { bytes: new Uint8Array(await encoded.arrayBuffer()), width, height };
  },
};

export type PictureJobs = typeof jobs;
serveJobs(jobs);
