import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { confirmOwner } from "../owner/confirm-owner.tsx";

const LostDeviceCodeScreen = lazyView(() => import("./lost-device-code-screen.tsx"), "LostDeviceCodeScreen");

/** Opens the page for lost devices. Its code and its button both erase devices, so only the owner gets there. */
export async function openLostDeviceCode(here: Place): Promise<void> {
  if (await confirmOwner(here)) await openSettingsPage(here, LostDeviceCodeScreen, {});
}
