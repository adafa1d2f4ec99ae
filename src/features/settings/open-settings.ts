import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const SettingsRoot = lazyView(() => import("./root/settings-root.tsx"), "SettingsRoot");

/** Opens the first page of the settings, and settles when the user leaves it. */
export function openSettings(here: Place): Promise<void> {
  return openSettingsPage(here, SettingsRoot, {});
}
