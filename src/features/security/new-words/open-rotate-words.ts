import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { confirmOwner } from "../owner/confirm-owner.tsx";
import { ensureWords } from "../words/open-type-words.ts";

const RotateWordsScreen = lazyView(() => import("./rotate-words-screen.tsx"), "RotateWordsScreen");

/** Leads through a move to new words, unless one is waiting. */
export async function openRotateWords(here: Place): Promise<void> {
  const { biometrics, devices, newWords, pages } = here.app;
  if (!(await ensureWords(here))) return;
  await devices.refreshDevices();
  await newWords.refreshRotation();
  if (here.gone) return;
  if (newWords.keysOutdated)
    return showVelmuraSnack(
      here,
      "This device waits for your account’s new keys. Its card is at the top of Settings.",
    );
  if (newWords.rotationPending) {
    const notice = newWords.rotationMine
      ? "A move to new recovery words is already waiting. Its card is at the top of Settings."
      : "Another device asked to move your account to new recovery words. If it was not you, stop it first: tap Not me on its card at the top of Settings.";
    return showVelmuraSnack(here, notice);
  }
  // Each page has words of its own, and the user may be writing them down when an alert leads here again.
  if (pages.isOpen(RotateWordsScreen)) return;
  // Otherwise its page asks for the PIN, before it shows any words.
  if (biometrics.isOn && !(await confirmOwner(here))) return;
  await openSettingsPage(here, RotateWordsScreen, {});
}
