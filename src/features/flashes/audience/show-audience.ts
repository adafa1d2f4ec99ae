/*
 * Gives two ways to the audience settings: a function that shows the short sheet, and a row that
 * opens the full screen. Both views are imported lazily.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage, showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { SettingsRow } from "#ui/settings/frame/rows.ts";
import { audienceLine } from "./audience-texts.ts";

const FlashAudienceScreen = lazyView(() => import("./audience-screen.tsx"), "FlashAudienceScreen");
const FlashAudienceSheet = lazyView(() => import("./audience-sheet.tsx"), "FlashAudienceSheet");

/** Who may see the user's picture and Flashes. */
export function showFlashAudienceSheet(here: Place): Promise<void> {
  // `here` goes in twice: as the place to show the sheet, and as the `opener` from which the sheet
  // later opens the screen.
  return showVelmuraSheet(here, FlashAudienceSheet, { opener: here }, { title: "Avatar & Vazad" });
}

/** For the page Privacy. */
export const audienceRow: SettingsRow = {
  icon: "autoAwesome",
  title: "Avatar & Vazad",
  subtitle: ({ flashes }) => audienceLine(flashes.audience.flashAudience),
  run: (here) => openSettingsPage(here, FlashAudienceScreen, {}),
  testId: "privacy-flash-audience",
};
