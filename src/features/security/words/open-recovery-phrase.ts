import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { withoutWords } from "./recovery.ts";

const RecoveryPhraseScreen = lazyView(() => import("./recovery-phrase-screen.tsx"), "RecoveryPhraseScreen");

/** Shows the words, where they are, until the user closes them. */
export async function openRecoveryPhrase(here: Place): Promise<void> {
  if (linkedWithoutWordsSaid(here)) return;
  await here.app.pages.open(RecoveryPhraseScreen, {}, { layer: here.layer }).answer;
}

/** Whether the user was told that this device can't do what needs the words. */
export function linkedWithoutWordsSaid(here: Place): boolean {
  const { linkedWithoutWords } = here.app.devices;
  if (linkedWithoutWords) showVelmuraSnack(here, withoutWords);
  return linkedWithoutWords;
}
