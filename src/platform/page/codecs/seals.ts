import { Serial } from "#core/serial.ts";
import { openMedia, sealMedia } from "#crypto/media/media.ts";
import type { Seals } from "../../platform.ts";
import type { SealJobs } from "./seal-worker.ts";
import { askWorker } from "./worker-job.ts";

/** What is smaller is done before a worker would have heard of it. */
const large = 262_144;

/**
 * A page's WebCrypto copies what it is given, and the page stands still meanwhile. So large bytes go to a worker that stays,
 * and are handed over both ways.
 */
export class PageSeals implements Seals {
  readonly #turns = new Serial();
  readonly #over = new AbortController();
  #worker: Worker | undefined;

  async seal(plain: Uint8Array, key?: string): ReturnType<Seals["seal"]> {
    // Whoever sends something may need it again, as for another try.
    return plain.length < large ? sealMedia(plain, key) : this.#ask("seal", plain.slice(), key);
  }

  async open(
    sealed: Uint8Array,
    key: string,
    { spent = false }: { spent?: boolean } = {},
  ): Promise<Uint8Array> {
    if (sealed.length < large) return openMedia(sealed, key);
    const isAlone = sealed.length === sealed.buffer.byteLength;
    return this.#ask("open", spent && isAlone ? sealed : sealed.slice(), key);
  }

  stop(): void {
    this.#over.abort();
    this.#worker?.terminate();
  }

  #ask<Name extends keyof SealJobs>(
    name: Name,
    bytes: Uint8Array,
    key: string | undefined,
  ): Promise<Awaited<ReturnType<SealJobs[Name]>>> {
    return this.#turns.run(() => {
      this.#worker ??= new Worker(new URL("./seal-worker.ts", import.meta.url), { type: "module" });
      const worker = this.#worker;
      const args = [bytes, key] as Parameters<SealJobs[Name]>;
      return askWorker<SealJobs, Name>(worker, name, args, this.#over.signal, undefined, [
        bytes.buffer,
      ]).catch((error) => {
        // A thread that didn't start would never answer the next job.
        worker.terminate();
        this.#worker = undefined;
        throw error;
      });
    });
  }
}
