import { readSync, writeSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { setImmediate as turn } from "node:timers/promises";
import type { Reader, Writer } from "#crypto/media/media-v2.ts";
import { platformError } from "./errors.ts";

/** A file for a thread that may wait for the disk. What it reads is good until the next read. */
export class ThreadFile implements Reader, Writer {
  #bytes = new Uint8Array();

  constructor(
    protected readonly file: FileHandle,
    readonly size: number,
  ) {}

  async read(from: number, length: number): Promise<Uint8Array> {
    // Lets in whoever breaks the work off, and other jobs.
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

/** One that has to outlive a crash. The disk takes the first part while the rest is still being made. */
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
    // It fails where it is waited for.
    this.#saving.catch(() => {});
  }

  /** Waits for what the disk has begun with. */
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
