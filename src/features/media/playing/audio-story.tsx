import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./audio-story.module.css";
import { StartButton } from "./start-button.tsx";
import { type StoryProps, useStory } from "./use-story.ts";

/** A Flash that is only sound, on a black page. It plays as soon as it is shown. */
export function AudioStory(props: StoryProps) {
  const [player, state] = useStory(props);
  const { phase } = state;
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
