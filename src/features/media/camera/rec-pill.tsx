import { useEffect, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { recordingTime } from "../recording-time.ts";
import styles from "./rec-pill.module.css";

interface RecPillProps {
  /** By the steady clock. */
  startedAt: number;
  /** In milliseconds. */
  longest?: number | undefined;
}

/** Lies on the camera's picture while a video is recorded. */
export function RecPill({ startedAt, longest }: RecPillProps) {
  const { clock } = useAppState();
  const [now, setNow] = useState(() => clock.steady());
  useEffect(() => {
    const ticking = clock.every(1000, () => setNow(clock.steady()));
    return () => ticking.stop();
  }, [clock]);
  return (
    <Text className={styles.pill} role="timer" data-testid="camera-rec-pill">
      {recordingTime(now - startedAt, longest)}
    </Text>
  );
}
