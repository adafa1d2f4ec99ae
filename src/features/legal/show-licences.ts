/*
 * Opens the list of licences as a settings page, whose code is fetched through a lazy view.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const LicencesScreen = lazyView(() => import("./licences-screen.tsx"), "LicencesScreen");

export function showLicences(here: Place): Promise<void> {
  return openSettingsPage(here, LicencesScreen, {});
}
