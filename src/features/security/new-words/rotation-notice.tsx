/*
 * Draws the message that rotationMessage picks from the news, or nothing if there is none. A
 * tapped button hands its step to the caller's function, and what comes back decides the snack: a
 * problem is shown as an error, otherwise the step's own confirmation, if it has one. A redraw
 * every minute works the message out again, so the time left goes down without fresh news.
 */
import { useEffect, useReducer } from "react";
import { minute } from "#core/durations.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { type RotationNews, type RotationStep, rotationMessage } from "./rotation-news.ts";
import styles from "./rotation-notice.module.css";

/**
 * Steps with a text under done confirm their success with it; the others end without a word from
 * here.
 */
const buttons: Record<RotationStep, { label: string; danger?: true; done?: string }> = {
  enterWords: { label: "Enter the new words" },
  typeWords: { label: "Type my 12 words" },
  recoveryCode: { label: "Recovery code" },
  lostDeviceCode: { label: "Lost-device code" },
  updatePasskey: { label: "Update my passkey", done: "Your passkey now holds your new 12 words." },
  trustedContacts: { label: "Trusted contacts" },
  websiteSignIn: { label: "Website sign-in" },
  dismiss: { label: "OK" },
  ack: { label: "It was me" },
  veto: { label: "Not me", danger: true },
  cancel: {
    label: "Cancel",
    danger: true,
    done: "The move is cancelled. Your 12 words stay as they are.",
  },
};

interface RotationNoticeProps {
  news: RotationNews;
  /** Does what a button says. Gives what went wrong, or nothing. */
  take: (step: RotationStep) => Promise<Words | undefined>;
}

/** Tells about a move to new recovery words, for as long as there is something to tell. */
export function RotationNotice({ news, take }: RotationNoticeProps) {
  const here = usePlace();
  const lang = useLang();
  // One action serves all the buttons, so while a step runs none of them has a handler and a
  // second step cannot start beside it.
  const { busy, run } = useAction(async (step: RotationStep) => {
    const problem = await take(step);
    const { done } = buttons[step];
    // The step may have taken long enough for the place to go, and then there is nowhere to show a
    // snack.
    if (here.gone) return;
    if (problem) showVelmuraSnack(here, problem, { kind: "error" });
    else if (done) showVelmuraSnack(here, done, { kind: "success" });
  });
  // Has to stay above the early return, since React needs the same hooks in each render, also in
  // those without a message.
  useMinutes();
  // The time left is measured by the time that the connection gives, not by the clock that sets
  // off the redraws. A lock that has run out by then makes the message, and so the card, go away
  // at the next draw.
  const message = rotationMessage(news, here.app.connection.toldByRelay, lang);
  if (!message) return null;
  const { title, body, steps, alert = false } = message;
  return (
    <GlassCard inset={16} radius={12}>
      <div className={styles.card} data-alert={alert}>
        <Icon name={alert ? "gppMaybe" : "publishedWithChanges"} />
        <div>
          <Text as="h3">{title}</Text>
          <Text as="p" verbatim>
            {body}
          </Text>
        </div>
        {steps.length > 0 && (
          <div className={styles.buttons}>
            {steps.map((step) => {
              const { label, danger } = buttons[step];
              const onTap = busy ? undefined : () => run(step);
              return (
                <VelmuraRowAction
                  key={step}
                  label={label}
                  kind={danger ? "danger" : "secondary"}
                  onTap={onTap}
                />
              );
            })}
          </div>
        )}
      </div>
    </GlassCard>
  );
}

/** Draws the view anew every minute, to keep the time that is left true. */
function useMinutes(): void {
  const { clock } = useAppState();
  // The count itself is never read; its change is what makes React draw again.
  const [, draw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    // Stopped when the view goes or the clock is replaced, or old timers would keep on asking for
    // redraws.
    const timer = clock.every(minute, draw);
    return () => timer.stop();
  }, [clock]);
}
