import type { AppState } from "#core/hall.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { openRecoveryPhrase } from "../open-recovery-phrase.ts";

/**
 * Asked before an account is signed out. Somebody who has neither a PIN nor their words could never sign in again, so
 * they are led to the words first. True when it is safe to go on.
 */
export async function maySignOut(here: Place): Promise<boolean> {
  return (await canComeBack(here)) && mayHoldUpTexts(here);
}

async function canComeBack(here: Place): Promise<boolean> {
  if (!wouldBeShutOut(here.app)) return true;
  const agreed = await velmuraConfirm(here, {
    icon: "key",
    title: "Save your 12 words first",
    body: "This account has no Velmura PIN, and its recovery words have not been saved yet. Without one of them you could not sign back in — nobody, not even Velmura, can recover it for you.",
    confirmLabel: "Save them now",
  });
  if (!agreed) return false;
  await openRecoveryPhrase(here);
  return !here.gone && !wouldBeShutOut(here.app);
}

/** What was planned leaves only while its account is open. */
export async function mayHoldUpTexts(here: Place): Promise<boolean> {
  const count = here.app.scheduled.scheduledSends.filter(({ held }) => !held).length;
  if (count === 0) return true;
  return velmuraConfirm(here, {
    icon: "schedule",
    title:
      count === 1
        ? "1 text for later waits until you are back"
        : ["{0} texts for later wait until you are back", count],
    body: "Velmura sends what you planned only while this account is open.",
    confirmLabel: "Go on",
  });
}

function wouldBeShutOut({ appLock, recovery }: AppState): boolean {
  return !appLock.hasAppPin && recovery.phraseNeedsSaving;
}
