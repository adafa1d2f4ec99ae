/*
 * Connects the news about a move with the flows that its buttons start. The news is read from the
 * app's data and handed to the notice, which decides what to show and reports back the step that
 * was tapped. That step is looked up in a table, run with the current place, and its problem, if
 * any, goes back to the notice to be shown.
 */
import { showVelmuraCodeSheet } from "#features/people/invites/show-velmura-code.tsx";
import { useAppData } from "#ui/app-scope.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openLostDeviceCode } from "../lost/open-lost-device-code.ts";
import { openTrustedContacts } from "../recovery/open-trusted-contacts.ts";
import { openRecoveryCode } from "../words/open-recovery-phrase.ts";
import { openTypeWords } from "../words/open-type-words.ts";
import { runEnterWordsFlow } from "./enter-words-flow.ts";
import type { RotationStep } from "./rotation-news.ts";
import { RotationNotice } from "./rotation-notice.tsx";
import { runRotationVetoFlow } from "./veto-flow.ts";

/** What each button does. Gives what went wrong. */
const steps: Record<RotationStep, (here: Place) => Promise<Words | undefined> | Promise<void>> = {
  enterWords: runEnterWordsFlow,
  // Waits for the flow to end but drops its result, which would otherwise be taken for a problem
  // to show.
  typeWords: async (here) => void (await openTypeWords(here)),
  recoveryCode: openRecoveryCode,
  lostDeviceCode: openLostDeviceCode,
  updatePasskey: ({ app }) => app.newWords.updatePasskey(),
  trustedContacts: openTrustedContacts,
  websiteSignIn: showVelmuraCodeSheet,
  dismiss: ({ app }) => app.newWords.dismissNews(),
  ack: async ({ app }) => app.newWords.ackRotation(),
  veto: runRotationVetoFlow,
  cancel: ({ app }) => app.newWords.cancelRotation(),
};

/** The account's move to new words, as long as there is something to tell of it. */
export function RotationCard() {
  const here = usePlace();
  const news = useAppData(({ newWords }) => newWords.rotationNews);
  // Some steps resolve to nothing at all, so the fallback gives the notice the one type that it
  // expects.
  return <RotationNotice news={news} take={async (step) => (await steps[step](here)) ?? undefined} />;
}
