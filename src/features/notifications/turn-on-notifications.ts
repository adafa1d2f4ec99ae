import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { openSiteSettings } from "#ui/site-settings.ts";
import type { RingBlocker } from "./delivery-snapshot.ts";

/** Leads to what ends this `ringBlocker`. */
export async function openRingFix(here: Place, blocker: RingBlocker): Promise<void> {
  if (blocker === "overlay") return turnOnNotifications(here);
  const isOpen = await here.app.program.platform.doNotDisturb.openSettings();
  if (!isOpen) showVelmuraSnack(here, "The settings didn’t open.");
}

/** Lets the browser ask the user. Once it has their answer, they change that in its settings. */
export async function turnOnNotifications(here: Place): Promise<void> {
  const { health } = here.app.notices;
  const { notificationsEnabled, notificationsRefused } = health.snapshot;
  if (!notificationsEnabled && !notificationsRefused) await health.requestPermission();
  else await openSiteSettings(here.app);
}
