import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const TransferScreen = lazyView(() => import("./transfer-screen.tsx"), "TransferScreen");

/** Gives how many messages came, for somebody who has got their chats this way. */
export function showTransfer(here: Place, { send }: { send: boolean }): Promise<number | undefined> {
  void here.app.devices.refreshDevices();
  return openSettingsPage<{ send: boolean }, number>(here, TransferScreen, { send });
}
