import decoderAddress from "libheif-js/libheif-wasm/libheif-bundle.mjs?url";
import { PlatformError } from "../../platform.ts";
import { serveJobs } from "./worker-job.ts";

/** What is used of the decoder. It is loaded as its makers have published it, from a file of its own. */
interface Decoder {
  HeifDecoder: new () => { decode(file: Uint8Array): HeifImage[] };
}

interface HeifImage {
  get_width(): number;
  get_height(): number;
  is_primary(): boolean;
  /** Fills in the pixels. Gives nothing when the picture is damaged. */
  display(pixels: ImageData, done: (pixels: ImageData | null) => void): void;
}

/** The name of the colours that phones photograph in, as a profile writes it. */
const wideColours = [..."Display P3"].join("\0");

const jobs = {
  /** The decoder turns the photo as its file asks. */
  async fromHeic(file: Uint8Array, mostPixels: number): Promise<Uint8Array> {
    const { default: start } = await import(/* @vite-ignore */ decoderAddress);
    const { HeifDecoder }: Decoder = await start();
    const images = new HeifDecoder().decode(file);
    const image = images.find((one) => one.is_primary()) ?? images[0];
    const width = image?.get_width() ?? 0;
    const height = image?.get_height() ?? 0;
    if (!image || !(width * height > 0 && width * height <= mostPixels))
      throw new PlatformError("damaged", `there is no such photo of ${width} × ${height}`);
    const header = new TextDecoder("latin1").decode(file.subarray(0, 1 << 16));
    const colorSpace = header.includes(wideColours) ? "display-p3" : "srgb";
    const canvas = new OffscreenCanvas(width, height);
    const pen = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
    // A browser that knows one colour space alone ignores the wish here. `ImageData` itself would fail.
    const empty = pen.createImageData(width, height, { colorSpace });
    const pixels = await new Promise<ImageData | null>((done) => image.display(empty, done));
    if (!pixels) throw new PlatformError("damaged", "the photo can't be decoded");
    pen.fillStyle = "white";
    pen.fillRect(0, 0, width, height);
    pen.drawImage(await createImageBitmap(pixels), 0, 0);
    const jpeg = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.92 });
    return new Uint8Array(await jpeg.arrayBuffer());
  },
};

export type HeicJobs = typeof jobs;
serveJobs(jobs);
