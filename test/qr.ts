import type { Page } from "playwright-core";
import decodeQR from "qr/decode.js";

/** Enough to read a code. Larger pictures take long to transfer from the browser. */
const widest = 400;

/** What a camera reads in a PNG. */
export async function readQr(page: Page, png: Buffer): Promise<string> {
  const given = [png.toString("base64"), widest] as const;
  const { width, height, data } = await page.evaluate(async ([png, widest]) => {
    const bytes = Uint8Array.from(atob(png), (char) => char.charCodeAt(0));
    const picture = await createImageBitmap(new Blob([bytes]));
    const scale = Math.min(1, widest / picture.width);
    const width = Math.round(picture.width * scale);
    const height = Math.round(picture.height * scale);
    const pen = new OffscreenCanvas(width, height).getContext("2d") as OffscreenCanvasRenderingContext2D;
    pen.drawImage(picture, 0, 0, width, height);
    return { width, height, data: [...pen.getImageData(0, 0, width, height).data] };
  }, given);
  return decodeQR({ width, height, data: Uint8Array.from(data) });
}
