import { lazyView } from "#ui/lazy-view.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const TypeWordsScreen = lazyView(() => import("../onboarding/restore-screen.tsx"), "TypeWordsScreen");

/**
 * Lets the user type the words of the account on a device that doesn't keep them, and asks for the PIN. Gives whether they are here now.
 */
export async function openTypeWords(here: Place): Promise<boolean> {
  await openSettingsPage(here, TypeWordsScreen, {});
  if (here.gone || here.app.devices.linkedWithoutWords) return false;
  tellOutcome(here, undefined, "This device keeps your 12 words now.");
  return true;
}

/** For what can't be done without the words: where they aren't, the user may type them. Gives whether they are here. */
export async function ensureWords(here: Place): Promise<boolean> {
  if (!here.app.devices.linkedWithoutWords) return true;
  const isTyping = await velmuraConfirm(here, {
    icon: "key",
    title: "This device does not keep your 12 words",
    body: "It cannot do this without them. Do it on a device that has them, or type them here.",
    confirmLabel: "Type them here",
  });
  return isTyping && openTypeWords(here);
}
