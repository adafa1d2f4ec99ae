import { useEffect, useRef } from "react";
import { fmtDur } from "#features/media/recording-time.ts";
import { MyAvatar } from "#ui/avatars/avatar.tsx";
import { VoiceWaveAvatar } from "#ui/avatars/voice-wave-avatar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text } from "#ui/text/text.tsx";
import { useKeptPage, useWayBack } from "#ui/use-way-back.ts";
import { useVisit, useVisitState } from "../../visit-scope.tsx";
import styles from "./recording-bar.module.css";

/** Stands in the place of the field while the microphone records. Enter sends, and Escape cancels. */
export function RecordingBar() {
  const { app, voice } = useVisitState();
  const { isPaused, level, seconds } = useVisit(() => ({
    isPaused: voice.isPaused,
    level: voice.recLevel,
    seconds: voice.recSeconds,
  }));
  const send = useRef<HTMLButtonElement>(null);
  useWayBack(true, () => voice.cancelRecording());
  useKeptPage(true);
  useEffect(() => app.home.keepPane(), [app]);
  useEffect(() => send.current?.focus(), []);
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
      <TipButton
        ref={send}
        label="Send voice note"
        className={styles.send}
        onClick={() => voice.stopAndSendRecording()}
      >
        <Icon name="send" size={20} />
      </TipButton>
    </div>
  );
}
