/*
 * Covers the app while a PIN reset is waiting, and opens the way to the new PIN once the wait is
 * over. The end of the wait comes from the account's state, and a check on mounting and every five
 * minutes keeps that state in step with the relay. Once the end is reached, the button runs the
 * completion, which asks for the PIN through a page opened on this cover's own layer.
 */
import { useEffect } from "react";
import { minute } from "#core/durations.ts";
import { useApp } from "#ui/app-scope.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { CardNote } from "#ui/elements/cards.tsx";
import { plainWhen } from "#ui/language/time-labels.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { Cover } from "../../gates/cover.tsx";
import { SomebodyElse } from "../../sign-in/somebody-else.tsx";
import type { PinAsk, PinReply } from "../asking/pin-ask.ts";
import { PinAskPage } from "../asking/pin-ask-page.tsx";

/** Nothing is connected during the wait, so only asking tells of a cancellation. */
const checkPause = 5 * minute;

/** For the seven days between forgetting the PIN and choosing a new one. */
export function PinResetWaitCover() {
  const here = usePlace();
  const { app, layer } = here;
  const { until, isDue } = useApp(({ accountPin, connection }) => {
    const until = accountPin.pinResetWaitUntil ?? 0;
    // Due at the exact moment too. The end is compared with connection.toldByRelay; app.clock only
    // times the checks below.
    return { until, isDue: until <= connection.toldByRelay };
  });

  useEffect(() => {
    const check = () => app.aside("reset_refresh_fail", app.accountPin.refreshResetWait());
    // The interval's first run comes a full pause later, so without this call a cancelled reset
    // would stay on show for up to five minutes.
    void check();
    const timer = app.clock.every(checkPause, check);
    return () => timer.stop();
  }, [app]);

  const choose = useAction(async () => {
    // May be called several times in one run: after an error that can be retried, the question
    // comes back with a message.
    const ask = (question: PinAsk) =>
      app.pages.open<PinAsk, PinReply>(PinAskPage, question, { layer }).answer;
    const problem = await app.accountPin.completePinResetHere(ask);
    // A reset that was cancelled takes this cover with it.
    tellOutcome(app.accountPin.waitsForReset ? here : new Place(app), problem);
  });

  const text = isDue
    ? "The 7 days are up. Choose your new PIN and Velmura carries on here."
    : `You can choose your new PIN here on ${plainWhen(until)}. Velmura will remind you that day; nothing to remember. Every device of yours was told, and any of them can cancel it.`;
  return (
    <Cover
      icon="lockClock"
      title={isDue ? "Choose your new Velmura PIN" : "Your PIN reset is under way"}
      paragraphs={[text]}
    >
      <CardNote text="Backups made before the reset open again 30 days after it started, unless a device of yours from before it keeps them closed." />
      <GradientButton
        label="Choose your new PIN"
        icon="pin"
        busy={choose.busy}
        onTap={isDue ? choose.run : undefined}
      />
      <SomebodyElse />
    </Cover>
  );
}
