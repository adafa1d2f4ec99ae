import type { AppState } from "#core/hall.ts";

/** What a choice says that only a safety model can keep: the truth, while none is ready. */
export function needsModel({ program }: AppState, words = ""): string {
  return program.mediaGuard.pack ? words : "Not available yet: the safety model isn't ready on this device";
}
