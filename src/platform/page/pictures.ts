import { type Pictures, PlatformError } from "../platform.ts";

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

  async scaled(picture, { longest, quality, type }) {
    const decoded = await createImageBitmap(new Blob([picture as BlobPart])).catch(() => {
      throw new PlatformError("damaged", "the picture can't be decoded");
    });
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
    decoded.close();
    const encoded = await canvas.convertToBlob({ type, quality: quality / 100 });
    return { bytes: new Uint8Array(await encoded.arrayBuffer()), width, height };
  },
};
