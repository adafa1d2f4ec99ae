import type { Pictures } from "../platform.ts";
import type { PictureJobs } from "./codecs/picture-worker.ts";
import { jobsIn } from "./codecs/worker-job.ts";

const pictureJob = jobsIn<PictureJobs>(
  () => new Worker(new URL("./codecs/picture-worker.ts", import.meta.url), { type: "module" }),
);

export const pagePictures: Pictures = {
  async thumbnail(picture, size, edge) {
    const decoded = await createImageBitmap(new Blob([picture as BlobPart]));
    const canvas = new OffscreenCanvas(size, size);
    const context = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
    context.imageSmoothingQuality = "high";
    if (edge) context.clip(new Path2D(edge));
    const scale = size / Math.min(decoded.width, decoded.height);
    const [width, height] = [decoded.width * scale, decoded.height * scale];
    context.drawImage(decoded, (size - width) / 2, (size - height) / 2, width, height);
    decoded.close();
    const png = await canvas.convertToBlob({ type: "image/png" });
    return new Uint8Array(await png.arrayBuffer());
  },

  scaled: (picture, how) => pictureJob("scaled", [picture, how]),
  cropped: (picture, part, how) => pictureJob("cropped", [picture, part, how]),
};
