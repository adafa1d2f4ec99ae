import { StartButton } from "#features/media/playing/start-button.tsx";
import { type StoryProps, useStory } from "#features/media/playing/use-story.ts";
import { CannotLoad, Loading } from "./page-notes.tsx";
import styles from "./video-story.module.css";

/** A video that plays as soon as it is shown, whole and without controls. */
export function VideoStory(props: StoryProps) {
  const [player, state] = useStory(props);
  const { phase } = state;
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
