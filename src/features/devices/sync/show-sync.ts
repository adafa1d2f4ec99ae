/*
 * Opens the device sync page over the given place, and has the device list refreshed meanwhile
 * without waiting for it.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const DeviceSyncScreen = lazyView(() => import("./sync-screen.tsx"), "DeviceSyncScreen");

export function showDeviceSync(here: Place): Promise<unknown> {
  void here.app.devices.refreshDevices();
  return openSettingsPage(here, DeviceSyncScreen, {});
}
