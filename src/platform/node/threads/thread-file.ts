import { readSync, writeSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { setImmediate as turn } from "node:timers/promises";
import type { Reader, Writer } from "#crypto/media/media-v2.ts";
import { platformError } from "../errors.ts";

/** A file with blocking reads and writes, for job threads. What `read` gives is valid only until the next read. */
export class ThreadFile implements Reader, Writer {
  #bytes = new Uint8Array();

  constructor(
    protected readonly file: FileHandle,
    readonly size: number,
  ) {}

  async read(from: number, length: number): Promise<Uint8Array> {
    // Yields, so that an abort and other jobs get their turn.
    await turn();
    if (this.#bytes.length < length) this.#bytes = new Uint8Array(length);
    let filled = 0;
    while (filled < length) {
      const count = orFail(() => readSync(this.file.fd, this.#bytes, filled, length - filled, from + filled));
      if (count === 0) break;
      filled += count;
    }
    return this.#bytes.subarray(0, filled);
  }

  async write(from: number, data: Uint8Array): Promise<void> {
    for (let done = 0; done < data.length; ) {
      done += orFail(() => writeSync(this.file.fd, data, done, data.length - done, from + done));
    }
  }
}

const mostUnsaved = 16 << 20;

/**
 * A file that has to survive a crash. It is synced in the background while it is written, so the last sync is short.
 */
export class LastingFile extends ThreadFile {
  #unsaved = 0;
  #saving = Promise.resolve();

  override async write(from: number, data: Uint8Array): Promise<void> {
    await super.write(from, data);
    this.#unsaved += data.length;
    if (this.#unsaved < mostUnsaved) return;
    await this.#saving;
    this.#unsaved = 0;
    this.#saving = this.file.datasync();
    // The error is thrown where the promise is awaited, and must not count as unhandled until then.
    this.#saving.catch(() => {});
  }

  /** Waits for the background sync. */
  async settled(): Promise<void> {
    await this.#saving;
  }
}

function orFail(call: () => number): number {
  try {
    return call();
  } catch (error) {
    throw platformError(error);
  }
}
