/*
 * Opens the devices page, whose code is imported dynamically, and starts a refresh without making
 * the page wait for it.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const DevicesScreen = lazyView(() => import("./devices-screen.tsx"), "DevicesScreen");

export function openDevices(here: Place): Promise<unknown> {
  void here.app.devices.refreshDevices();
  return openSettingsPage(here, DevicesScreen, {});
}
