import { PlatformError, type PlatformErrorCode } from "../../platform.ts";

type Jobs = Record<string, (...args: never[]) => Promise<unknown>>;
type Outcome = { value: unknown } | { code: PlatformErrorCode; message: string };
type OnProgress = (done: number) => void;

/** Runs one job in a worker of its own. Ending the worker frees what the decoders hold, and stops one that hangs. */
export function jobsIn<J extends Jobs>(start: () => Worker) {
  return async <Name extends keyof J>(
    name: Name,
    args: Parameters<J[Name]>,
    signal?: AbortSignal,
    onProgress?: OnProgress,
  ): Promise<Awaited<ReturnType<J[Name]>>> => {
    if (signal?.aborted) throw stopped();
    const worker = start();
    try {
      return await askWorker<J, Name>(worker, name, args, signal, onProgress);
    } finally {
      worker.terminate();
    }
  };
}

/** Gives a worker one job. It must have no other until this one has settled. */
export function askWorker<J extends Jobs, Name extends keyof J>(
  worker: Worker,
  name: Name,
  args: Parameters<J[Name]>,
  signal?: AbortSignal,
  onProgress?: OnProgress,
  handedOver: Transferable[] = [],
): Promise<Awaited<ReturnType<J[Name]>>> {
  const over = new AbortController();
  return new Promise<Awaited<ReturnType<J[Name]>>>((resolve, reject) => {
    if (signal?.aborted) throw stopped();
    signal?.addEventListener("abort", () => reject(stopped()), { signal: over.signal });
    worker.onmessage = ({ data }: MessageEvent<Outcome | { done: number }>) => {
      if ("done" in data) onProgress?.(data.done);
      else if ("value" in data) resolve(data.value as never);
      else reject(new PlatformError(data.code, data.message));
    };
    worker.onerror = (event) => {
      event.preventDefault();
      reject(new PlatformError("failed", event.message || "the worker didn't start"));
    };
    worker.postMessage([name, args], handedOver);
  }).finally(() => over.abort());
}

function stopped(): PlatformError {
  return new PlatformError("aborted", "the job was stopped");
}

/** For a job that takes long: says how far it is, from 0 to 1. */
export function tellProgress(done: number): void {
  self.postMessage({ done });
}

/** The worker's side. What a decoder throws counts as "damaged". Parts of a result can be handed over in place of a copy. */
export function serveJobs(jobs: Jobs, handOver: (value: unknown) => Transferable[] = () => []): void {
  const answer = (outcome: Outcome) =>
    self.postMessage(outcome, { transfer: "value" in outcome ? handOver(outcome.value) : [] });
  self.onmessage = async ({ data: [name, args] }: MessageEvent<[string, never[]]>) => {
    try {
      answer({ value: await jobs[name]?.(...args) });
    } catch (error) {
      answer({ code: error instanceof PlatformError ? error.code : "damaged", message: String(error) });
    }
  };
}
