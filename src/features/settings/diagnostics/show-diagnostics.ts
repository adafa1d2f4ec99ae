/*
 * Opens the diagnostics screen as a page of the settings, with the screen's own code behind a
 * dynamic import.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const DiagnosticsScreen = lazyView(() => import("./diagnostics-screen.tsx"), "DiagnosticsScreen");

export function showDiagnostics(here: Place): Promise<void> {
  return openSettingsPage(here, DiagnosticsScreen, {});
}
