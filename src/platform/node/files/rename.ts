import * as fs from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";

/**
 * Windows moves no file that another program has open, nor puts one in its place. Virus scanners, indexers and programs that
 * mirror a folder open each new one for a moment, so it is tried again after these milliseconds.
 */
const pauses = process.platform === "win32" ? [10, 50, 200, 500, 1000, 2000] : [];

export async function rename(from: string, to: string): Promise<void> {
  for (let tries = 0; ; tries++) {
    try {
      return await fs.promises.rename(from, to);
    } catch (error) {
      await sleep(pauseAfter(error, tries));
    }
  }
}

export function renameSync(from: string, to: string): void {
  for (let tries = 0; ; tries++) {
    try {
      fs.renameSync(from, to);
      return;
    } catch (error) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseAfter(error, tries));
    }
  }
}

/** How long to wait before the next try. Throws what no further try would mend. */
function pauseAfter(error: unknown, tries: number): number {
  const pause = pauses[tries];
  const { code = "" } = error as NodeJS.ErrnoException;
  if (pause === undefined || !["EACCES", "EBUSY", "EPERM"].includes(code)) throw error;
  return pause;
}
