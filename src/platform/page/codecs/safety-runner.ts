/*
 * Scores pictures, videos and ready tensors by passing them to a model in a worker. `load` reads
 * the model's folder and starts the worker, and every later request goes through `#ask`. The
 * worker ends after an idle minute or when a request is aborted, but `#path` stays, so the next
 * request loads the model again by itself.
 */
import { minute } from "#core/durations.ts";
import type { Picture } from "#records/media/picture.ts";
import {
  type Files,
  PlatformError,
  type SafetyRunner,
  type Scoring,
  safetyInputSide,
} from "../../platform.ts";
import type { SafetyJobs } from "./safety-worker.ts";
import { videoJob } from "./videos.ts";
import { askWorker } from "./worker-job.ts";

/** A loaded model holds some 150 MB. */
const idleTime = minute;

/** Runs the safety model in a worker that lasts for a while, since loading a model takes far longer than a score. */
export class PageSafetyRunner implements SafetyRunner {
  #path: string | undefined;
  #worker: Worker | undefined;
  #idle: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly files: Files) {}

  async load(path: string, signal?: AbortSignal): Promise<string> {
    this.#stop();
    this.#path = path;
    const files = new Map<string, Uint8Array>();
    for (const { kind, name } of await this.files.list(path))
      if (kind === "file") files.set(name, await this.files.read(`${path}/${name}`));
    this.#worker = new Worker(new URL("./safety-worker.ts", import.meta.url), { type: "module" });
    // The file contents are handed over rather than copied, so this side can't read them
    // afterwards.
    const buffers = [...files.values()].map(({ buffer }) => buffer as ArrayBuffer);
    return this.#ask("load", [files], signal, buffers);
  }

  async scoreImageBytes(picture: Picture, { signal, ...how }: Scoring): Promise<number> {
    try {
      return await this.#ask("highestScore", [[picture], how], signal);
    } catch (error) {
      // Only a picture that the worker finds damaged gets a second try, redrawn by the page. Other
      // errors, such as an abort, go straight to the caller.
      if (!(error instanceof PlatformError) || error.code !== "damaged") throw error;
      return this.#ask("highestScore", [[await asShown(picture)], how], signal);
    }
  }

  async scoreVideo(address: string, { signal, ...how }: Scoring): Promise<number> {
    // Frames are asked for at twice the side of the model's input, the same bound that `asShown`
    // keeps.
    const frames = await videoJob("frames", [address, how.maxFrames, 2 * safetyInputSide], signal);
    if (frames.length === 0) throw new PlatformError("damaged", "the video has no frames");
    return this.#ask("highestScore", [frames as Picture[], how], signal);
  }

  scoreTensor(data: Float32Array, signal?: AbortSignal): Promise<number> {
    return this.#ask("scoreTensor", [data], signal);
  }

  async #ask<Name extends keyof SafetyJobs>(
    name: Name,
    args: Parameters<SafetyJobs[Name]>,
    signal?: AbortSignal,
    handedOver?: Transferable[],
  ): Promise<Awaited<ReturnType<SafetyJobs[Name]>>> {
    // `load` calls `#ask` in turn, but has set `#worker` by then, so this doesn't go round in
    // circles.
    if (!this.#worker && this.#path) await this.load(this.#path, signal);
    if (!this.#worker) throw new PlatformError("failed", "no model is loaded");
    clearTimeout(this.#idle);
    // A worker that hangs is ended, or its late answer would be taken for the next picture's.
    const stop = () => this.#stop();
    signal?.addEventListener("abort", stop);
    try {
      return await askWorker<SafetyJobs, Name>(this.#worker, name, args, signal, undefined, handedOver);
    } finally {
      signal?.removeEventListener("abort", stop);
      // The idle time counts from the end of a request, whether it succeeded or failed.
      this.#idle = setTimeout(stop, idleTime);
    }
  }

  /**
   * Keeps `#path`, on which loading again depends.
   */
  #stop(): void {
    this.#worker?.terminate();
    this.#worker = undefined;
  }
}

/** Of a damaged picture, the page shows what there is. No worker decodes that. */
async function asShown(picture: Picture): Promise<Picture> {
  const image = new Image();
  const address = URL.createObjectURL(new Blob([picture as BlobPart]));
  try {
    await new Promise((resolve, reject) => {
      Object.assign(image, { onload: resolve, onerror: reject, src: address });
    });
    const { naturalHeight: height, naturalWidth: width } = image;
    const scale = Math.min(1, (2 * safetyInputSide) / Math.max(width, height));
    // Rounding up keeps the short side of a very thin picture at one pixel or more.
    const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
    canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
    return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()) as Picture;
  } finally {
    // The address would otherwise keep the picture's bytes in memory.
    URL.revokeObjectURL(address);
  }
}
