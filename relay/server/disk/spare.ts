import { randomBytes } from "node:crypto";
import { appendFileSync, mkdirSync, rmSync, statfsSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { orNone } from "#core/or-none.ts";

const size = 16_000_000;
/** With less, the databases may fail to be opened or written. */
const little = 4_000_000;

/**
 * A file that takes room until the disk is full, and then gives it to the databases. Without any, devices could neither
 * join nor say what they have, and what waits for them would never leave the disk.
 */
export class Spare {
  readonly #file: string;

  constructor(private readonly folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#file = join(folder, "spare");
    this.giveWhenFull();
  }

  /** Never fails: what led here is to be told, also where the disk is broken. */
  giveWhenFull(): void {
    orNone(() => this.#free < little && rmSync(this.#file, { force: true }));
  }

  /** Once there is plenty of room. */
  takeAgain(): void {
    try {
      if (this.#isWhole || this.#free < 3 * size) return;
      // Some disks keep no room for zeros.
      const piece = randomBytes(1_000_000);
      writeFileSync(this.#file, piece, { mode: 0o600 });
      for (let kept = piece.length; kept < size; kept += piece.length) appendFileSync(this.#file, piece);
    } catch {
      orNone(() => rmSync(this.#file, { force: true }));
    }
  }

  get #free(): number {
    const { bavail, bsize } = statfsSync(this.folder);
    return bavail * bsize;
  }

  get #isWhole(): boolean {
    return statSync(this.#file, { throwIfNoEntry: false })?.size === size;
  }
}
