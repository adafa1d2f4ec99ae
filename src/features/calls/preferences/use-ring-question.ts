import { useEffect } from "react";
import { ringAsk } from "#features/notifications/delivery-snapshot.ts";
import { openRingFix } from "#features/notifications/turn-on-notifications.ts";
import type { Timer } from "#platform/clock.ts";
import { attempt } from "#ui/attempt.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { isWriting } from "#ui/over/popups/last-press.tsx";

const afterOpening = 6000;
const afterReturning = 2000;

/** For the home: asks about what keeps calls from being seen, soon after it opens and after each return to the window. */
export function useRingQuestion(): void {
  const here = usePlace();
  useEffect(() => {
    const { clock, program } = here.app;
    const { front } = program.platform;
    if (!program.build.prompts) return;
    let busy = false;
    const askOnce = async () => {
      if (busy) return;
      busy = true;
      await attempt(here, () => ask(here));
      busy = false;
    };
    const first = clock.after(afterOpening, askOnce);
    let next: Timer | undefined;
    const unfollow = front.follow(() => {
      next?.stop();
      if (front.inFront) next = clock.after(afterReturning, askOnce);
    });
    return () => {
      first.stop();
      next?.stop();
      unfollow();
    };
  }, [here]);
}

async function ask(here: Place): Promise<void> {
  const { calls, connection, discovery, notices, pages } = here.app;
  const { ringQuestion } = calls;
  const gate = ringQuestion.quietForPrompt && (await ringQuestion.ringBlockerToAsk());
  // One question at a time, and none while the user writes: it comes again when they next return to the window. The browser asks about
  // notices as soon as the relay has let this device in.
  const isAsking = !connection.channelJoined || notices.health.isAsking || discovery.findable.discoveryDue;
  const isBusy = isAsking || pages.stack.at(-1)?.over || isWriting();
  if (!gate || here.gone || isBusy || !ringQuestion.quietForPrompt) return;
  await ringQuestion.markRingBlockerAsked(gate);
  if (here.gone) return;
  const { title, body, button: confirmLabel } = ringAsk[gate];
  if (await velmuraConfirm(here, { icon: "ringVolume", title, body, confirmLabel, cancelLabel: "Not now" }))
    await openRingFix(here, gate);
}
