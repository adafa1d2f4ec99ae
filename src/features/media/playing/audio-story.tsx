import { useEffect, useEffectEvent } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./audio-story.module.css";
import type { Source } from "./sources.ts";
import { StartButton } from "./start-button.tsx";
import { usePlayer } from "./use-player.ts";

interface AudioStoryProps {
  source: Source;
  /** Called once, at its end. */
  onDone: () => void;
  /** In seconds. */
  onTick: (position: number, total: number) => void;
}

/** A Flash that is only sound, on a black page. It plays as soon as it is shown. */
export function AudioStory({ source, onDone, onTick }: AudioStoryProps) {
  const [player, state] = usePlayer({ kind: "video", source, onEnded: onDone });
  const { duration, phase, position } = state;
  const tick = useEffectEvent(onTick);
  useEffect(() => void player.play(), [player]);
  useEffect(() => {
    if (duration > 0) tick(position, duration);
  }, [duration, position]);
  return (
    <div className={styles.story}>
      {/* biome-ignore lint/a11y/useMediaCaption: what people record has no captions */}
      <audio ref={player.attach} />
      <span className={styles.disc}>
        <Icon name="equalizer" size={56} />
      </span>
      <Text>{phase === "missing" || phase === "refused" ? "Couldn't play this audio" : "Audio Vazad"}</Text>
      <StartButton player={player} state={state} />
    </div>
  );
}
