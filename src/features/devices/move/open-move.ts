import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const MoveScreen = lazyView(() => import("./move-screen.tsx"), "MoveScreen");

/** Shows how far the move is, and what is next, on either device. */
export function openMove(here: Place): Promise<unknown> {
  void here.app.devices.refreshDevices();
  return openSettingsPage(here, MoveScreen, {});
}
