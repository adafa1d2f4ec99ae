/*
 * Draws the bar that shows a running voice note, and turns its buttons and the way back into calls
 * on the visit's voice note. The recording itself lives in voice, and the bar reads its level,
 * seconds and pause through useVisit. Cancel and Send act at once, while the way back goes through
 * cancel, which asks before it discards a longer note.
 */
import { useEffect, useRef, useState } from "react";
import { fmtDur } from "#features/media/recording-time.ts";
import { attempt } from "#ui/attempt.ts";
import { MyAvatar } from "#ui/avatars/avatar.tsx";
import { VoiceWaveAvatar } from "#ui/avatars/voice-wave-avatar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useKeptPage, useWayBack } from "#ui/use-way-back.ts";
import { useVisit, useVisitState } from "../../visit-scope.tsx";
import styles from "./recording-bar.module.css";

/** Longer notes aren't thrown away by a key that was pressed once too often. */
const shortSeconds = 5;

/** Lies over the message field while the microphone records. Enter sends, and Escape cancels. What is typed waits in the field. */
export function RecordingBar() {
  const here = usePlace();
  const { app, voice } = useVisitState();
  const { isPaused, level, seconds } = useVisit(() => ({
    isPaused: voice.isPaused,
    level: voice.recLevel,
    seconds: voice.recSeconds,
  }));
  const send = useRef<HTMLButtonElement>(null);
  const [isAsking, setAsking] = useState(false);
  // Off while the question stands, so that going back then doesn't start a second cancel.
  useWayBack(!isAsking, () => attempt(here, cancel));
  useKeptPage(true);
  useEffect(() => app.home.keepPane(), [app]);
  // With the focus on Send, Enter presses it without a key handler of its own.
  useEffect(() => send.current?.focus(), []);

  async function cancel(): Promise<void> {
    // Read from voice at the time of the key, not from the last drawing. A note of 4 seconds goes
    // unasked, one of 5 brings the question.
    if (voice.recSeconds >= shortSeconds) {
      // Nothing more is recorded, nor sent by itself, while the question stands.
      voice.pause();
      setAsking(true);
      const isMeant = await velmuraConfirm(here, {
        icon: "delete",
        title: "Discard what you have begun?",
        body: "It isn't saved yet.",
        confirmLabel: "Discard",
        cancelLabel: "Keep it",
        danger: true,
      });
      setAsking(false);
      // The pause above isn't undone: a kept note records no more, and waits for Send or Cancel.
      if (!isMeant) return;
    }
    voice.cancelRecording();
  }

  return (
    <div className={styles.bar}>
      <IconButton
        icon="delete"
        size={24}
        label="Cancel"
        className={styles.cancel}
        onClick={() => voice.cancelRecording()}
      />
      <VoiceWaveAvatar level={level}>
        <MyAvatar size={34} />
      </VoiceWaveAvatar>
      {!isPaused && <span className={styles.dot} />}
      <Text role="timer" className={styles.time} maxLines={1} slots={[fmtDur(seconds)]}>
        {isPaused ? "Paused  {0}" : "Recording…  {0}"}
      </Text>
      <IconButton
        ref={send}
        icon="send"
        label="Send voice note"
        className={styles.send}
        onClick={() => voice.stopAndSendRecording()}
      />
    </div>
  );
}
