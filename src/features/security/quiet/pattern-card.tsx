/*
 * Draws the card on which a tap pattern is recorded, repeated and saved. The takes live in the
 * quiet session and not in this component, because the taps are made all over the app. At each
 * drawing `stageOf` turns them into a stage, which decides the text and the buttons, so saving is
 * offered only once both takes match. The component itself keeps just the outcome of the last
 * save.
 */
import { useState } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientButton, VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { duress } from "./duress.ts";
import styles from "./duress-screen.module.css";
import { stageOf, statusOf } from "./pattern-texts.ts";

/** Records a pattern in two takes, and saves it when they match. */
export function PatternCard() {
  const here = usePlace();
  const { quiet } = here.app;
  const { stage, steps } = useApp(({ quiet: { duressFirstTake, duressRecording, duressSteps } }) => ({
    stage: stageOf(duressRecording, duressSteps, duressFirstTake),
    steps: duressSteps,
  }));
  // Undefined until a save has ended. An object without a refusal means that the pattern was
  // saved.
  const [outcome, setOutcome] = useState<{ refusal: string | undefined }>();

  function record(): void {
    setOutcome(undefined);
    // Starting empties only the current take. Without the reset, a first take from before would
    // stay and be compared with the new one.
    quiet.duressResetRecording();
    quiet.duressStartRecording();
  }

  // Within the other, which would log a failure.
  const save = useAction(() => attempt(here, savePattern, { isUnlogged: true }));

  async function savePattern(): Promise<void> {
    // The save button shows only while both takes give the same secret, so the first can stand for
    // both.
    const first = quiet.duressFirstTake;
    setOutcome(undefined);
    const refusal = first
      ? await quiet.setDuressSecret(duress.patternSecret(first))
      : "Record the pattern first.";
    // After a refusal the takes stay, and so does the save button. After a success the reset
    // brings the stage back to `nothing`, with "Saved." below its text.
    if (!refusal) quiet.duressResetRecording();
    setOutcome({ refusal });
  }

  // Neither can be mended by another repeat, so both lead to `record`, which drops the first take
  // too.
  const isSpoilt = stage === "tooFew" || stage === "differ";
  return (
    <SurfaceCard inset={16}>
      <div className={styles.card}>
        <Text as="p" className={styles.explanation}>
          Choose any spot in the app — a blank patch of a screen, a word, a corner — and tap it a few times,
          quickly. One spot or several, in order. Pick something that does nothing when tapped, so the app
          stays still while you do it. Nothing on the screen will react; the app simply switches.
        </Text>
        <div role="status" className={styles.status} data-recording={stage === "recording"}>
          <Text as="p" {...worded(statusOf(stage, steps))} />
          {outcome && (
            <Text as="p" className={outcome.refusal ? styles.refusal : styles.saved}>
              {outcome.refusal ?? "Saved."}
            </Text>
          )}
        </div>
        {(stage === "nothing" || stage === "unconfirmed" || isSpoilt) && (
          <GradientButton
            label={isSpoilt ? "Record again" : "Record pattern"}
            icon="fiberManualRecord"
            onTap={record}
          />
        )}
        {(stage === "first" || stage === "same") && (
          <VelmuraButtonBar>
            {stage === "first" ? (
              <VelmuraButton
                label="Repeat to confirm"
                icon="replay"
                onPressed={() => quiet.duressRepeatRecording()}
              />
            ) : (
              <VelmuraButton label="Save" icon="check" busy={save.busy} onPressed={save.run} />
            )}
            <VelmuraButton
              label="Start over"
              kind="secondary"
              onPressed={() => quiet.duressResetRecording()}
            />
          </VelmuraButtonBar>
        )}
      </div>
    </SurfaceCard>
  );
}
