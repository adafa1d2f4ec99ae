import { Serial } from "#core/serial.ts";
import type { Picture } from "#records/media/picture.ts";
import type { CodeReader } from "../../platform.ts";
import type { CodeJobs } from "./code-worker.ts";
import { askWorker } from "./worker-job.ts";

/** A frame of a camera has the code in its middle, and needs no more pixels to show it. */
const widestFrame = 960;

export class PageCodeReader implements CodeReader {
  readonly #worker = new Worker(new URL("./code-worker.ts", import.meta.url), { type: "module" });
  readonly #turns = new Serial();
  readonly #over = new AbortController();

  read(from: Picture | HTMLVideoElement): Promise<string | undefined> {
    return this.#turns.run(async () => {
      const picture = from instanceof HTMLVideoElement ? await frameOf(from) : from;
      return picture && askWorker<CodeJobs, "read">(this.#worker, "read", [picture], this.#over.signal);
    });
  }

  close(): void {
    this.#over.abort();
    this.#worker.terminate();
  }
}

/** Nothing before the camera has given one. */
async function frameOf(video: HTMLVideoElement): Promise<ImageBitmap | undefined> {
  const { readyState, videoWidth: width } = video;
  if (readyState < HTMLMediaElement.HAVE_CURRENT_DATA || width === 0) return undefined;
  return createImageBitmap(video, { resizeWidth: Math.min(width, widestFrame) });
}
