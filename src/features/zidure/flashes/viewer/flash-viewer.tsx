/*
 * Plays the live Flashes of one voice one after another, each for as long as the page timer lets
 * it stand. FlashViewer follows the store and lets useTurns choose the current id; Showing draws
 * that Flash, runs the timer and notes that it was seen. The timer, the gestures and the footers
 * all act through the same turns object, so a turn by hand and one by time take the same path.
 */
import { useEffect, useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { PageBars } from "#features/flashes/viewer/page-bars.tsx";
import { useIsWatched, usePageGestures } from "#features/flashes/viewer/page-gestures.tsx";
import { usePageTimer } from "#features/flashes/viewer/page-timer.ts";
import { useTurns } from "#features/flashes/viewer/use-turns.ts";
import { useApp, useAppData, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { mediaIds } from "../../service/echo-api.ts";
import { useFling } from "../../viewer/use-fling.ts";
import type { Flash } from "../flash-records.ts";
import { FlashPage } from "./flash-page.tsx";
import styles from "./flash-viewer.module.css";
import { MyFooter } from "./my-footer.tsx";
import { ReaderFooter } from "./reader-footer.tsx";

/** Pixels a second. */
const closesAt = 300;

/** The live Flashes of one @handle, the oldest first. It closes by itself after the last. */
export function FlashViewer({ close, voice }: { voice: string } & PageProps) {
  // Turns work with ids alone; the full record is looked up separately below, so changed counts
  // reach the page without being part of the list of turns.
  const live = useAppData(({ zidure }) => zidure.flashes.of(voice).map(({ id }) => ({ id })));
  const turns = useTurns(live, close);
  const { flashes } = useAppState().zidure;
  // Undefined when there is no current item, or when its Flash has ended, been taken down or is no
  // longer wanted.
  const shown = useApp(() => flashes.of(voice).find(({ id }) => id === turns.item?.id));
  // While it fades, the last one stays.
  const last = useRef(shown);
  // Overwritten only by a Flash that was found, so an empty lookup leaves the former one on
  // screen. Nothing is drawn if there never was one.
  if (shown) last.current = shown;
  return last.current ? <Showing flash={last.current} {...turns} close={close} /> : null;
}

interface ShowingProps extends Omit<ReturnType<typeof useTurns>, "item" | "restart"> {
  flash: Flash;
  close: () => void;
}

/**
 * Stays mounted from one Flash to the next, as it is given no key. Its refs therefore last for the
 * whole visit, not for one Flash.
 */
function Showing({ close, flash, index, items, run, stands, turn, whileStanding }: ShowingProps) {
  const lang = useLang();
  const { zidure } = useAppState();
  const { created, id, voice } = flash;
  const isMine = useApp(({ zidure }) => zidure.profile.ownVoice?.id === voice.id);
  const isWatched = useIsWatched();
  const { gestures, held } = usePageGestures(turn);
  const fling = useFling(close, closesAt);
  // Three things stop the clock: something lying above the viewer, a finger holding the page, and
  // work started through whileStanding. The bars get the same flag, so they halt together with the
  // timer.
  const runs = isWatched && !held && !stands;
  // The run is passed as the timer's key, so that a new run is told apart from a pause in the same
  // one.
  usePageTimer(`${run}`, runs, () => turn(1));
  const age = useApp(({ clock }) => formatTime(created, clock.now(), lang));

  // Each showing counts once, however often something lay above it.
  const counted = useRef(new Set<string>());
  // Waits until the page is really watched; isWatched is a dependency, so a Flash that opened
  // beneath something is counted once that is gone. Going back to an earlier Flash in the same
  // visit finds its id in the set and counts nothing. The user's own are marked as seen too, but
  // add no public view.
  useEffect(() => {
    if (!isWatched || counted.current.has(id)) return;
    counted.current.add(id);
    zidure.flashes.markFlashSeen(id);
    if (!isMine) void zidure.posts.countPublicView(voice.id, id);
  }, [id, isMine, isWatched, voice.id, zidure]);

  return (
    <div
      className={styles.viewer}
      role="dialog"
      aria-label={lang.tx("Flashes")}
      data-testid="v4-flash-viewer"
    >
      <div
        className={styles.page}
        data-media={!flash.media.every(mediaIds.isAudio)}
        data-held={held}
        data-testid="v4-flash-page"
        {...gestures}
        {...fling}
      >
        <FlashPage flash={flash} />
      </div>
      <div className={styles.top}>
        <PageBars index={index} items={items} run={run} runs={runs} />
        <div className={styles.header}>
          <VoiceAvatar id={voice.id} pav={voice.pav} avatar={voice.avatar} size={32} />
          <Text as="strong" verbatim maxLines={1}>
            {`@${voice.handle}`}
          </Text>
          <Text verbatim className={styles.age}>
            {age}
          </Text>
          <IconButton icon="close" size={24} label="Close" onClick={() => close()} />
        </div>
      </div>
      {isMine ? (
        <MyFooter flash={flash} whileStanding={whileStanding} />
      ) : (
        <ReaderFooter flash={flash} whileStanding={whileStanding} />
      )}
    </div>
  );
}
