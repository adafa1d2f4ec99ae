import { applyPalette, GIFEncoder, quantize } from "gifenc";
import type { Picture } from "#records/media/picture.ts";
import type { GifScaling } from "../../platform.ts";
import { serveJobs } from "./worker-job.ts";

/** What a frame does before the next one: it stays below it, or is cleared away. */
const disposals = { stays: 1, clears: 2 };

const jobs = {
  /** Nothing when it gets too large. */
  async gif(picture: Picture, how: GifScaling): Promise<Uint8Array | undefined> {
    const decoder = new ImageDecoder({ data: picture as Uint8Array<ArrayBuffer>, type: "image/gif" });
    try {
      // Only then is it known how many frames there are.
      await Promise.all([decoder.tracks.ready, decoder.completed]);
      return await encode(decoder, how, false);
    } finally {
      decoder.close();
    }
  },
};

/**
 * Only what has changed since the frame before is written, which keeps files small. Where anything is transparent, frames
 * can't lie above each other: then it begins anew and writes whole ones.
 */
async function encode(
  decoder: ImageDecoder,
  how: GifScaling,
  whole: boolean,
): Promise<Uint8Array | undefined> {
  const track = decoder.tracks.selectedTrack;
  if (!track) throw new Error("there is no picture in it");
  const { frameCount, repetitionCount } = track;
  const repeat = Number.isFinite(repetitionCount) ? repetitionCount || -1 : 0;
  const gif = GIFEncoder();
  let canvas: OffscreenCanvas | undefined;
  let before: Uint32Array | undefined;
  for (let frameIndex = 0; frameIndex < frameCount; frameIndex++) {
    const { image } = await decoder.decode({ frameIndex });
    canvas ??= canvasFor(image, how.longest);
    const { height, width } = canvas;
    const pen = penOf(canvas);
    pen.clearRect(0, 0, width, height);
    pen.drawImage(image, 0, 0, width, height);
    const delay = (image.duration ?? 0) / 1000;
    image.close();

    const { data } = pen.getImageData(0, 0, width, height);
    const pixels = new Uint32Array(data.buffer);
    const palette = quantize(data, 255);
    const index = applyPalette(data, palette);
    const clear = palette.push([0, 0, 0]) - 1;
    for (let at = 0; at < pixels.length; at++) {
      const isClear = (data[at * 4 + 3] ?? 0) < 128;
      if (isClear && !whole) return encode(decoder, how, true);
      if (isClear || (before && before[at] === pixels[at])) index[at] = clear;
    }
    const dispose = whole ? disposals.clears : disposals.stays;
    const look = { palette, transparent: true, transparentIndex: clear, dispose, delay, repeat };
    gif.writeFrame(index, width, height, look);
    if (gif.bytesView().length > how.mostBytes) return undefined;
    if (!whole) before = pixels;
  }
  gif.finish();
  return gif.bytes();
}

function canvasFor({ displayHeight, displayWidth }: VideoFrame, longest: number): OffscreenCanvas {
  const scale = Math.min(1, longest / Math.max(displayWidth, displayHeight));
  const [width, height] = [displayWidth, displayHeight].map((side) => Math.max(1, Math.round(side * scale)));
  return new OffscreenCanvas(width as number, height as number);
}

function penOf(canvas: OffscreenCanvas): OffscreenCanvasRenderingContext2D {
  const pen = canvas.getContext("2d", { willReadFrequently: true }) as OffscreenCanvasRenderingContext2D;
  pen.imageSmoothingQuality = "high";
  return pen;
}

export type GifJobs = typeof jobs;
serveJobs(jobs);
