/*
 * Shows the page of learning videos and plays the one that is tapped. The page fetches the signed
 * index when it opens and again on request, and keeps the outcome in `found`, either as a list or
 * as the sentence to show in its place. Each row loads its own poster, downloads its video through
 * the shared `LearnStore` and then opens the player with the path of the file. Progress and
 * problems of a download belong to the row, so one that fails leaves the others as they were.
 */
import { useEffect, useMemo, useState } from "react";
import { webHostOf } from "#build";
import { LearnPlayerScreen } from "#features/media/playing/learn-player-screen.tsx";
import { admitPicture } from "#records/media/picture.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { durLabel, grouped, LearnException, type LearnVideo } from "./learn-index.ts";
import styles from "./learn-screen.module.css";
import { LearnStore } from "./learn-store.ts";

/** The learning videos by their sections. Each is downloaded when it is tapped. */
export function LearnScreen() {
  const { program } = usePlace().app;
  // Kept between renders because each row names the store among the dependencies of its poster
  // read; a new object on every render would count as a change there.
  const store = useMemo(() => new LearnStore(program), [program]);
  /** The videos, or why there are none. */
  const [found, setFound] = useState<LearnVideo[] | string>("Checking…");
  const refresh = useAction(async () => {
    try {
      const videos = await store.fetchIndex();
      // An index that is valid but empty, or whose entries were all left out, gets a sentence too,
      // since an empty list would show nothing below the heading.
      setFound(videos.length > 0 ? videos : "No videos are published yet.");
    } catch (error) {
      // Only a `LearnException` has a message meant for the user. Any other error goes on to
      // `useAction`, and `found` keeps what it had.
      if (!(error instanceof LearnException)) throw error;
      // This also replaces a list that an earlier check had found, so a failed "Check again"
      // leaves the reason on the page instead of the rows.
      setFound(error.message);
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => void refresh.run(), []);

  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="How Velmura works" />}>
      <div className={styles.column}>
        <Text as="p" className={styles.note} slots={[webHostOf(program.build)]}>
          {
            "Short videos with Velmu, from {0}. Each one downloads only when you tap it, the way an app update does: no account, no identifier, nothing about you. Velmura signs every video, and this app plays only what that signature covers."
          }
        </Text>
        <div className={styles.heading}>
          <Text as="h2">Videos</Text>
          {/* The button stays while it turns, or the keyboard would lose its place. */}
          <TipButton
            label="Check again"
            className={styles.again}
            aria-disabled={refresh.busy}
            onClick={() => refresh.run()}
          >
            {refresh.busy ? <ProgressRing size={18} /> : <GradientIcon name="refresh" />}
          </TipButton>
        </div>
        {typeof found === "string" ? (
          <Text as="p" role="status" className={styles.note}>
            {found}
          </Text>
        ) : (
          grouped(found).map((videos) => (
            <section key={videos[0].id}>
              {videos[0].section && <SettingsLabel text={videos[0].section} />}
              <ListPanel>
                {videos.map((video) => (
                  <VideoRow key={video.id} store={store} video={video} />
                ))}
              </ListPanel>
            </section>
          ))
        )}
      </div>
    </PageScaffold>
  );
}

function VideoRow({ store, video }: { store: LearnStore; video: LearnVideo }) {
  const here = usePlace();
  const { id, summary, title } = video;
  // The brightness, dark or light, is the key into `files`. When the theme changes, the row gets
  // another rendition, and with it another poster, length and video to download.
  const rendition = video.files[useTheme().tokens.palette.brightness];
  // Without a connection there are no posters, and that is no failure: the row shows an icon.
  const { value: poster } = useRead(
    async () => admitPicture(await store.poster(rendition).catch(() => undefined), "poster"),
    [store, rendition],
  );
  // A part from 0 to 1, shown as a whole percentage while `play` is busy: 0.426 gives 43%.
  const [progress, setProgress] = useState(0);
  const [problem, setProblem] = useState<Words>();

  // What the last attempt left is cleared first, so a second tap starts at 0% with the summary
  // back in place of the problem.
  const play = useAction(async () => {
    setProblem(undefined);
    setProgress(0);
    try {
      const file = await store.videoFile(rendition, setProgress);
      // The user may have left the page during the download. The player then stays closed, but the
      // file is already stored for the next tap.
      if (!here.gone) here.app.pages.open(LearnPlayerScreen, { file, title }, { layer: here.layer });
    } catch (error) {
      // A refusal by the store is shown in its own words. For other errors the title fills the
      // slot of a general sentence, and the row shows either in place of its summary and length.
      setProblem(error instanceof LearnException ? error.message : ["Could not play {0}", title]);
    }
  });

  return (
    <PanelRow
      icon="playCircle"
      leading={
        poster && (
          <span className={styles.poster}>
            <BytesPicture bytes={poster} testId="learn-poster" />
          </span>
        )
      }
      title={verbatim(title)}
      subtitle={problem ?? verbatim([summary, durLabel(rendition)].filter(Boolean).join(" · "))}
      trailing={
        play.busy ? (
          <Text verbatim className={styles.note}>{`${Math.round(progress * 100)}%`}</Text>
        ) : (
          <GradientIcon name="playArrow" />
        )
      }
      testId={`learn-${id}`}
      onTap={play.run}
    />
  );
}
