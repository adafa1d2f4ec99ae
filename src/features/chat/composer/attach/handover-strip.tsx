/*
 * Follows the first handover under way in the open chat and renders nothing when there is none. A
 * handover without a name is announced as a voice note, and without a percentage.
 */
import { withoutBidi } from "#records/without-bidi.ts";
import { useApp } from "#ui/app-scope.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import { useVisitState } from "../../visit-scope.tsx";
import styles from "./handover-strip.module.css";

/** Shows what was sent in this chat and has no bubble yet. */
export function HandoverStrip() {
  const { conversation } = useVisitState();
  const { id, name, percent } = useApp(({ media }) => {
    const [first] = media.handovers.underWayIn(conversation);
    // Rounded down, so that 0.999 shows as 99% and 100% appears only when the progress has reached
    // 1.
    return {
      id: first?.id,
      name: withoutBidi(first?.name),
      percent: Math.floor((first?.progress ?? 0) * 100),
    };
  });
  if (id === undefined) return null;
  return (
    <div className={styles.strip} data-testid="handover-strip">
      <ProgressRing size={13} />
      <Text role="status" maxLines={1} slots={[name ?? ""]}>
        {name === undefined ? "Preparing the voice note…" : "Preparing {0}…"}
      </Text>
      {name !== undefined && <Text verbatim className={styles.percent}>{`${percent}%`}</Text>}
    </div>
  );
}
