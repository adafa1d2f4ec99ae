import { useEffect, useEffectEvent } from "react";
import type { Source } from "#features/media/playing/sources.ts";
import { StartButton } from "#features/media/playing/start-button.tsx";
import { usePlayer } from "#features/media/playing/use-player.ts";
import { CannotLoad, Loading } from "./page-notes.tsx";
import styles from "./video-story.module.css";

interface VideoStoryProps {
  source: Source;
  /** Called once, at its end. */
  onDone: () => void;
  /** In seconds. */
  onTick: (position: number, total: number) => void;
}

/** A video that plays as soon as it is shown, whole and without controls. */
export function VideoStory({ onDone, onTick, source }: VideoStoryProps) {
  const [player, state] = usePlayer({ kind: "video", source, onEnded: onDone });
  const { duration, phase, position } = state;
  const tick = useEffectEvent(onTick);
  useEffect(() => void player.play(), [player]);
  useEffect(() => {
    if (duration > 0) tick(position, duration);
  }, [duration, position]);
  const hasFailed = phase === "missing" || phase === "refused";
  return (
    <div className={styles.video} data-phase={phase} data-testid="story-video">
      {/* biome-ignore lint/a11y/useMediaCaption: what people send has no captions */}
      <video ref={player.attach} playsInline disablePictureInPicture disableRemotePlayback />
      <div className={styles.note}>{hasFailed ? <CannotLoad /> : phase === "loading" && <Loading />}</div>
      <StartButton player={player} state={state} />
    </div>
  );
}
