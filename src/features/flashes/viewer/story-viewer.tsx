/*
 * Runs the viewer for one author. `StoryViewer` reads the live list and lets `useTurns` pick the
 * item; `Showing` draws it and decides when its time runs. Text and pictures are counted down by
 * `usePageTimer`, while video and audio report position and end from their player. Both ways lead
 * to `turn(1)`, which shows the next item or closes after the last.
 */
import { useEffect, useEffectEvent, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useAppData } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { StoryItem } from "../story-item.ts";
import { shortAge } from "../story-texts.ts";
import { confirmTakeDown } from "../take-down.ts";
import { AuthorPanel } from "./author-panel.tsx";
import { PageBars } from "./page-bars.tsx";
import { useIsWatched, usePageGestures } from "./page-gestures.tsx";
import { usePageTimer } from "./page-timer.ts";
import { ReaderPanel } from "./reader-panel.tsx";
import { StoryPage } from "./story-page.tsx";
import styles from "./story-viewer.module.css";
import { useTurns } from "./use-turns.ts";

interface StoryViewerProps {
  /** An account; empty for the user's own. */
  author: string;
  /** The id of the Vazad to begin with. */
  first?: string | undefined;
}

/** The live Flashes of one author, page by page. It closes by itself after the last, or once none is left. */
export function StoryViewer({ author, close, first }: StoryViewerProps & PageProps) {
  const live = useAppData(({ flashes }) => flashes.list.storiesOf(author));
  const { item, ...turns } = useTurns(live, close, first);
  // `useTurns` closes the viewer from an effect, but only when nothing lies above it. Until then
  // this bare frame still lets the user close it.
  if (!item)
    return (
      <div className={styles.viewer} data-testid="story-viewer">
        <div className={styles.header}>
          <span />
          <SheetCloseButton />
        </div>
      </div>
    );

  return <Showing author={author} item={item} {...turns} />;
}

interface ShowingProps extends ReturnType<typeof useTurns<StoryItem>> {
  author: string;
  item: StoryItem;
}

/** The frame around the pages, with the one that is shown. */
function Showing({ author, index, item, items, run, stands, turn, ...turns }: ShowingProps) {
  const here = usePlace();
  const { app } = here;
  // Both states start over in the very render that shows another item, so a zoomed picture can't
  // hold up the page after it.
  const [zoomed, setZoomed] = usePerPage(item.id, false);
  const [media, setMedia] = usePerPage(item.id, { position: 0, total: 0 });
  const isWatched = useIsWatched();
  const { gestures, held } = usePageGestures(turn, { still: zoomed });
  const isTimed = item.kind !== "video" && item.kind !== "audio";
  // `mayTurn` is enough for a video or sound that has ended. `runs` also asks that the page is
  // neither held nor zoomed, and drives the countdown and its bar.
  const mayTurn = isWatched && !stands;
  const runs = mayTurn && !held && !zoomed;
  // Named by `run` and not by the item's id, since a restart keeps the item but must give it the
  // full 5 seconds again. For video and audio the flag is false, so no countdown starts.
  const secondsLeft = usePageTimer(`${run}`, isTimed && runs, () => turn(1));

  const { id } = item;
  // Waits until the page is watched. It runs again when the user comes back to it, so the same id
  // may be passed on more than once.
  useEffect(() => {
    if (isWatched) app.aside("story_view_fail", app.flashes.responses.markStoryViewed(id));
  }, [app, id, isWatched]);

  // A video may end while something lies above. The last page then stays, and any other turns once it is seen again.
  const [isOver, setOver] = usePerPage(item.id, false);
  const finish = useEffectEvent(() => turn(1));
  // Of three items, index 2 is the last. If it ends unwatched, `onDone` below stores false and the
  // viewer stays open; index 1 stores true, and the effect turns the page once `mayTurn` holds.
  const isLast = index === items.length - 1;
  useEffect(() => {
    if (isOver && mayTurn) finish();
  }, [isOver, mayTurn]);

  // Doesn't turn the page itself: when the item leaves the live list, `useTurns` puts the next in
  // its place, or closes if none is left.
  const takeDown = useAction(async () => {
    if (await confirmTakeDown(here)) await app.flashes.retracting.removeMyStory(item);
  });
  // Afterwards the page is shown anew, with all of its time.
  const answer = (work: () => Promise<void>) => turns.whileStanding(work).finally(turns.restart);
  // Rounded up: at 7.2 of 10 seconds, 2.8 are left and 3 is shown. While the total is 0, as before
  // the first tick, the label stays empty.
  const mediaLeft = media.total > 0 ? Math.ceil(Math.max(0, media.total - media.position)) : undefined;
  const left = isTimed ? secondsLeft : mediaLeft;
  return (
    <div className={styles.viewer} data-testid="story-viewer">
      <div className={styles.page} data-testid="story-page" data-held={held} {...gestures}>
        <StoryPage
          key={item.id}
          item={item}
          onZoom={setZoomed}
          onTick={(position, total) => setMedia({ position, total })}
          onDone={() => setOver(isWatched || !isLast)}
        />
      </div>
      <div className={styles.top}>
        <PageBars
          items={items}
          index={index}
          run={run}
          runs={runs}
          done={isTimed ? undefined : media.total && media.position / media.total}
        />
        <Text verbatim className={styles.seconds} data-testid="story-seconds">
          {left === undefined ? "" : `${left}s`}
        </Text>
        <div className={styles.header}>
          <div className={styles.who}>
            <Title author={author} />
            <Age of={item} />
          </div>
          {author === "" && (
            <IconButton
              className={styles.remove}
              icon="visibilityOff"
              size={24}
              label="Remove"
              data-testid="story-remove"
              onClick={takeDown.run}
            />
          )}
          <SheetCloseButton />
        </div>
      </div>
      {author === "" ? (
        <AuthorPanel item={item} restart={turns.restart} />
      ) : (
        <ReaderPanel item={item} answer={answer} />
      )}
    </div>
  );
}

/** A state that begins anew with each page. */
function usePerPage<Value>(page: string, initial: Value): [Value, (value: Value) => void] {
  const [kept, keep] = useState({ page, value: initial });
  // Setting state while rendering makes React render again at once. It ends after one round,
  // because `kept.page` then equals `page`.
  if (kept.page !== page) keep({ page, value: initial });
  // This render still holds the former page's value, hence the check. The setter keeps the page it
  // was made for, so a late call from a former page is never taken for the value of the new one.
  return [kept.page === page ? kept.value : initial, (value) => keep({ page, value })];
}

/**
 * The name is read for the user's own too, since a hook can't stand behind the condition; an empty
 * author then gets the fixed heading.
 */
function Title({ author }: { author: string }) {
  const name = useAppData(({ flashes }) => flashes.list.nameFor(author));
  return author === "" ? (
    <Text as="h1">My Flashes</Text>
  ) : (
    <Text as="h1" verbatim maxLines={1}>
      {name}
    </Text>
  );
}

function Age({ of: { ts } }: { of: StoryItem }) {
  const age = useAppData(({ connection }) => shortAge(ts, connection.sharedNow));
  return <Text {...worded(age)} className={styles.age} />;
}
