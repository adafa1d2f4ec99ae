/*
 * Plays a downloaded lesson on a page of its own, under a black title bar, by giving its path to
 * VideoPlayer as a file source. A tap still pauses, but there is no bar to seek with.
 */
import type { PageProps } from "#core/pages.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { ViewerPage } from "../viewer/viewer-page.tsx";
import { fileSource } from "./sources.ts";
import styles from "./video-player.module.css";
import { VideoPlayer } from "./video-player.tsx";

/** A learning video that has been downloaded to this path. It plays once. */
export function LearnPlayerScreen({ file, title }: PageProps & { file: string; title: string }) {
  // Each render makes a new source, which the player reads only at its next load.
  return (
    <ViewerPage
      label={title}
      header={<VelmuraAppBar title={title} style={{ background: "black", color: "white" }} />}
    >
      <VideoPlayer
        source={fileSource(useAppState(), file)}
        loop={false}
        showControls={false}
        failed={<Text className={styles.failure}>This video could not be played on this device</Text>}
      />
    </ViewerPage>
  );
}
