import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { echoesRoute } from "../front/routes.tsx";

const EchoesSettingsScreen = lazyView(() => import("./echoes-settings.tsx"), "EchoesSettingsScreen");

/** Opens the settings of the public side, from there or from those of the application. */
export function openEchoesSettings(here: Place): Promise<void> {
  return here.isPublic
    ? echoesRoute(here, EchoesSettingsScreen, {})
    : openSettingsPage(here, EchoesSettingsScreen, {});
}
