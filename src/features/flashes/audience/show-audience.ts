import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";

const FlashAudienceSheet = lazyView(() => import("./audience-sheet.tsx"), "FlashAudienceSheet");

/** Who may see the user's picture and Flashes. */
export function showFlashAudienceSheet(here: Place): Promise<void> {
  return showVelmuraSheet(here, FlashAudienceSheet, { opener: here }, { title: "Avatar & Vazad" });
}
