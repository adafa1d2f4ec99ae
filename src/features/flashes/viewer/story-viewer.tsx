import { type MouseEvent, useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useAppData, useAppState, useSelected } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/icon-button.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { SheetCloseButton } from "#ui/over/corner-close.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useInReach } from "#ui/reach.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { StoryItem } from "../story-item.ts";
import { shortAge } from "../story-texts.ts";
import { confirmTakeDown } from "../take-down.ts";
import { AuthorPanel } from "./author-panel.tsx";
import { pageLasts, usePageTimer } from "./page-timer.ts";
import { ReaderPanel } from "./reader-panel.tsx";
import { StoryPage } from "./story-page.tsx";
import styles from "./story-viewer.module.css";

interface StoryViewerProps {
  /** An account; empty for the user's own. */
  author: string;
  /** The id of the Vazad to begin with. */
  first?: string | undefined;
}

/** The live Flashes of one author, page by page. It closes by itself after the last, or once none is left. */
export function StoryViewer({ author, close, first }: StoryViewerProps & PageProps) {
  const items = useAppData(({ flashes }) => flashes.list.storiesOf(author));
  // By its id: an earlier one may go, and then the page must not change under the reader. `run` counts its showings.
  const [shown, setShown] = useState({
    id: items.some(({ id }) => id === first) ? first : items[0]?.id,
    at: 0,
    run: 0,
  });
  const found = items.findIndex(({ id }) => id === shown.id);
  const index = found < 0 ? Math.min(shown.at, items.length - 1) : found;
  const item = items[index];

  const leave = useEffectEvent(() => close());
  // Not from below a question that stands above it.
  const isOver = useInReach() && !item;
  useEffect(() => {
    if (isOver) leave();
  }, [isOver]);
  // The one that was shown has gone: the next takes its place, as a page of its own.
  if (item && (item.id !== shown.id || index !== shown.at))
    setShown({ id: item.id, at: index, run: item.id === shown.id ? shown.run : shown.run + 1 });

  if (!item)
    return (
      <div className={styles.viewer} data-testid="story-viewer">
        <div className={styles.header}>
          <span />
          <SheetCloseButton />
        </div>
      </div>
    );

  function turn(by: 1 | -1): void {
    const next = items[index + by];
    if (next) setShown({ id: next.id, at: index + by, run: shown.run + 1 });
    else if (by > 0) close();
  }

  const restart = () => setShown((last) => ({ ...last, run: last.run + 1 }));
  return <Showing {...{ author, index, item, items, restart, turn }} run={shown.run} />;
}

interface ShowingProps {
  author: string;
  items: readonly StoryItem[];
  item: StoryItem;
  index: number;
  /** Changes when its time begins anew. */
  run: number;
  turn: (by: 1 | -1) => void;
  restart: () => void;
}

/** The frame around the pages, with the one that is shown. */
function Showing({ author, index, item, items, restart, run, turn }: ShowingProps) {
  const here = usePlace();
  const { app } = here;
  const [held, setHeld] = useState(false);
  const [zoomed, setZoomed] = usePerPage(item.id, false);
  const [media, setMedia] = usePerPage(item.id, { position: 0, total: 0 });
  const inReach = useInReach();
  const isWatched = useIsVisible() && inReach;
  const isTimed = item.kind !== "video" && item.kind !== "audio";
  const runs = isWatched && !held && !zoomed;
  const secondsLeft = usePageTimer(`${run}`, isTimed && runs, () => turn(1));

  const { id } = item;
  useEffect(() => {
    if (isWatched) app.aside("story_view_fail", app.flashes.responses.markStoryViewed(id));
  }, [app, id, isWatched]);

  // A video may end while something lies above. The last page then stays, and any other turns once it is seen again.
  const [isOver, setOver] = usePerPage(item.id, false);
  const finish = useEffectEvent(() => turn(1));
  const isLast = index === items.length - 1;
  useEffect(() => {
    if (isOver && isWatched) finish();
  }, [isOver, isWatched]);

  const { onClickCapture, ...press } = useLongPress(
    () => setHeld(true),
    () => {},
  );
  const release = (end: () => void) => () => {
    end();
    setHeld(false);
  };

  /** The left third leads back, the rest onwards. A zoomed photo keeps its taps. */
  function tap(click: MouseEvent<HTMLElement>): void {
    onClickCapture(click);
    const { clientX, target } = click;
    if (click.isPropagationStopped() || zoomed || (target as Element).closest("button")) return;
    click.stopPropagation();
    const { left, width } = click.currentTarget.getBoundingClientRect();
    turn(clientX - left < width / 3 ? -1 : 1);
  }

  useKeys(inReach, turn, setHeld);

  const takeDown = useAction(async () => {
    if (await confirmTakeDown(here)) await app.flashes.retracting.removeMyStory(item);
  });
  const mediaLeft = media.total > 0 ? Math.ceil(Math.max(0, media.total - media.position)) : undefined;
  const left = isTimed ? secondsLeft : mediaLeft;
  const Panel = author === "" ? AuthorPanel : ReaderPanel;
  return (
    <div className={styles.viewer} data-testid="story-viewer">
      <div
        className={styles.page}
        data-testid="story-page"
        data-held={held}
        {...press}
        onPointerUp={release(press.onPointerUp)}
        onPointerCancel={release(press.onPointerCancel)}
        onPointerLeave={release(press.onPointerLeave)}
        onClickCapture={tap}
      >
        <StoryPage
          key={item.id}
          item={item}
          onZoom={setZoomed}
          onTick={(position, total) => setMedia({ position, total })}
          onDone={() => (isWatched ? turn(1) : setOver(!isLast))}
        />
      </div>
      <div className={styles.top}>
        <div className={styles.bars} aria-hidden data-many={items.length > 30}>
          {items.map(({ id }, at) => (
            <span key={id} className={styles.bar} data-testid="story-bar" data-past={at < index}>
              {at === index &&
                (isTimed ? (
                  <span
                    key={run}
                    className={styles.counting}
                    style={{
                      animationDuration: `${pageLasts}ms`,
                      animationPlayState: runs ? "running" : "paused",
                    }}
                  />
                ) : (
                  <span style={{ width: `${media.total ? (100 * media.position) / media.total : 0}%` }} />
                ))}
            </span>
          ))}
        </div>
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
      <Panel item={item} restart={restart} />
    </div>
  );
}

/** A state that begins anew with each page. */
function usePerPage<Value>(page: string, initial: Value): [Value, (value: Value) => void] {
  const [kept, keep] = useState({ page, value: initial });
  return [kept.page === page ? kept.value : initial, (value) => keep({ page, value })];
}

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
  const age = useAppData(({ clock }) => shortAge(ts, clock.now()));
  return <Text {...worded(age)} className={styles.age} />;
}

/** Whether anybody can see the window. */
function useIsVisible(): boolean {
  const { front } = useAppState().program.platform;
  return useSelected(
    (draw) => front.follow(draw),
    () => front.visible,
  );
}

/** Left and Right turn the page, and Space holds it for as long as it is pressed. */
function useKeys(inReach: boolean, turn: (by: 1 | -1) => void, hold: (on: boolean) => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, key, metaKey, repeat, target } = event;
    if (altKey || ctrlKey || metaKey || event.shiftKey || event.defaultPrevented) return;
    if (key === "ArrowLeft") turn(-1);
    else if (key === "ArrowRight") turn(1);
    else if (key !== " " || (target as Element).closest("button, input, textarea")) return;
    else if (!repeat) hold(true);
    event.preventDefault();
  });
  const release = useEffectEvent(() => hold(false));
  // At once: a key that follows what the user sees must not be lost.
  useLayoutEffect(() => {
    if (!inReach) return;
    const over = new AbortController();
    window.addEventListener("keydown", (event) => press(event), { signal: over.signal });
    window.addEventListener("keyup", ({ key }) => key === " " && release(), {
      signal: over.signal,
    });
    // The key may be lifted over another window.
    window.addEventListener("blur", () => release(), { signal: over.signal });
    return () => over.abort();
  }, [inReach]);
}
