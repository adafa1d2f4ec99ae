import type { Clock } from "#platform/clock.ts";
import { BackupDestError } from "../destination.ts";

const mib = 1_048_576;
/** Many servers refuse larger requests, and one that is cut off begins anew. */
export const largestAtOnce = 64 * mib;
const usualPart = 16 * mib;
/** No server takes more for one file. */
const mostParts = 10_000;

export interface FilePart {
  readonly path: string;
  readonly from: number;
  readonly length: number;
}

export function partsOf(path: string, size: number): FilePart[] {
  const length = Math.max(usualPart, Math.ceil(size / mostParts));
  return Array.from({ length: Math.ceil(size / length) }, (_, index) => {
    const from = index * length;
    return { path, from, length: Math.min(length, size - from) };
  });
}

/** Sends a part again where only the way there has failed. */
export async function insisting<Result>(clock: Clock, send: () => Promise<Result>): Promise<Result> {
  for (const pause of [2000, 4000]) {
    try {
      return await send();
    } catch (error) {
      if (!(error instanceof BackupDestError && error.code === "network")) throw error;
      await clock.sleep(pause);
    }
  }
  return send();
}
