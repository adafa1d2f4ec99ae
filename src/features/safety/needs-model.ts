import type { AppState } from "#core/hall.ts";

/** What a choice says that only a safety model can keep: the truth, while there is none. */
export function needsModel({ program }: AppState, words = ""): string {
  return program.mediaGuard.pack ? words : "Not available yet: no safety model is published";
}
