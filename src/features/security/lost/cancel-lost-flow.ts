import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showPinSheet } from "../pin/asking/pin-sheet.tsx";

/** Cancels the report that the user was just told of. */
export async function runCancelLostFlow(here: Place, { doneAt = here } = {}): Promise<void> {
  if (await askToCancelLost(here)) tellOutcome(doneAt, undefined, "The report is cancelled.");
}

/** Asks for the PIN where the account has one, and tells what went wrong. True once no report is open. */
export async function askToCancelLost(here: Place): Promise<boolean> {
  const { accountPin, lost } = here.app;
  if (!accountPin.accountPinSet) {
    const problem = await lost.cancelLostReport();
    // The relay's answer may have revealed that there is a PIN after all.
    if (problem === undefined || !accountPin.accountPinSet || here.gone) {
      tellOutcome(here, problem);
      return problem === undefined;
    }
  }
  return showPinSheet(here, "Your Velmura PIN", {
    message:
      "To cancel the report, type your Velmura PIN. That lets all reported devices in again, also one that was stolen: turn it away at once with “Not me” under Linked devices.",
    acts: true,
    onSubmit: (pin) => lost.cancelLostReport({ pin }),
  });
}
