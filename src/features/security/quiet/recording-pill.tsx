/*
 * Shows how many taps the running recording has so far, and ends it with Done. The touch layer
 * ignores the top 96 pixels meanwhile, so pressing Done adds no tap.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { pillTextOf } from "./pattern-texts.ts";
import styles from "./recording-pill.module.css";

/** Counts the taps of a pattern above whatever screen they fall on. */
export function DuressRecordingPill() {
  const { quiet } = useAppState();
  const text = useApp((app) => pillTextOf(app.quiet.duressSteps));
  return (
    <div className={styles.pill} data-testid="duress-pill">
      <span className={styles.dot} />
      <Text {...worded(text)} role="status" />
      <VelmuraRowAction label="Done" onTap={() => quiet.duressStopRecording()} />
    </div>
  );
}
