import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const TransferScreen = lazyView(() => import("./transfer-screen.tsx"), "TransferScreen");

export function showTransfer(here: Place, { send }: { send: boolean }): Promise<unknown> {
  void here.app.devices.refreshDevices();
  return openSettingsPage(here, TransferScreen, { send });
}
