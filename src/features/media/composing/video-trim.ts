import { logError } from "#platform/log-error.ts";
import type { Platform, VideoRange } from "#platform/platform.ts";

type Machine = Pick<Platform, "log" | "videos">;

/** For the video at an address of this window. Neither operation fails: each logs why, and gives nothing. */
export const VideoTrim = {
  async trim(
    { log, videos }: Machine,
    address: string,
    range: VideoRange,
    signal?: AbortSignal,
  ): Promise<Uint8Array | undefined> {
    try {
      return await videos.trim(address, range, signal);
    } catch (error) {
      if (!signal?.aborted) logError(log, "video_trim", error);
      return undefined;
    }
  },

  async frames(
    { log, videos }: Machine,
    address: string,
    count: number,
    signal?: AbortSignal,
  ): Promise<Uint8Array[]> {
    try {
      return await videos.frames(address, count, signal);
    } catch (error) {
      if (!signal?.aborted) logError(log, "video_trim", error);
      return [];
    }
  },
};

/** Where the two handles of the trim bar stand, as fractions of the video. */
export interface Handles {
  readonly start: number;
  readonly end: number;
}

/** A second, but no less than the handles can be told apart by, and no more than half of the video. */
export function minGap(durationMs: number): number {
  return durationMs > 0 ? within(1000 / durationMs, 0.02, 0.5) : 0.05;
}

/** Moves one handle as far towards this place as the other one and the ends allow. */
export function moved(
  { end, start }: Handles,
  handle: keyof Handles,
  to: number,
  durationMs: number,
): Handles {
  const gap = minGap(durationMs);
  return handle === "start"
    ? { start: within(to, 0, end - gap), end }
    : { start, end: within(to, start + gap, 1) };
}

function within(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
