/*
 * Asks each kind of question the way the account does, through the asker that `answerPinAsks`
 * installs, and shows the PIN sheet beside them.
 */
import { useEffect } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import type { PinAsk } from "./pin-ask.ts";
import { answerPinAsks } from "./pin-ask-page.tsx";
import { showPinSheet } from "./pin-sheet.tsx";

export function PinQuestions() {
  const here = usePlace();
  const app = useAppState();
  // The effect hands back the function that removes the asker, so it goes when the exhibit does.
  useEffect(() => answerPinAsks(app), [app]);
  // Replies become JSON to tell a PIN from a word such as "forgot".
  const ask = (question: PinAsk) => async () => JSON.stringify(await app.accountPin.pinAsker?.(question));
  return (
    <Openers
      of={{
        "To restore": ask({ kind: "restore", triesLeft: 3 }),
        "To sign in again": () => ask({ kind: "confirm", lockedUntil: app.clock.now() + 90_000 })(),
        "A new PIN": ask({ kind: "choose" }),
        "In a sheet": () =>
          showPinSheet(here, "Your Velmura PIN", {
            message: "Once more, to be sure.",
            onSubmit: async (pin) => (pin === "314159" ? undefined : "That PIN doesn’t match."),
          }),
      }}
    />
  );
}
