/*
 * Draws the public home feed of one form, with a broadcast mixed in where the feed has one that
 * the user still wants. The feed is looked up by form, begun in an effect and read through a
 * selector, so a change in its rows or flags redraws the page. Rows win over all else: a reload or
 * a failure with rows at hand leaves them on the screen. Without rows the order is spinner,
 * failure with a retry, then the hint that nothing is here.
 */
import { useCallback, useEffect, useMemo } from "react";
import type { V4Form } from "#records/zidure/form-limits.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { type Broadcast, isBroadcast, withBroadcast } from "../ads/broadcast.ts";
import { BroadcastTile } from "../ads/broadcast-tile.tsx";
import { v4FormName } from "../elements/forms/form-name.ts";
import { V4Band } from "../elements/forms/rules.tsx";
import { V4Pull } from "../elements/pages/refreshing.tsx";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import { V4FlashesRow } from "../flashes/flashes-row.tsx";
import { useDesk } from "../front/desk.ts";
import { type FeedItem, feedKey } from "./feed-item.ts";
import { FeedPost, tonesOf } from "./feed-post.tsx";
import { openV4ClipsFull } from "./open-clips-full.ts";
import { useNew } from "./use-new.ts";
import styles from "./v4-home.module.css";

/**
 * Reached only when there are no rows, nothing is loading and nothing failed, so a failed load is
 * not taken for being caught up.
 */
const empty: Record<V4Form, { icon: IconName; title: string; text: string }> = {
  clip: {
    icon: "checkCircleOutline",
    title: "You're all caught up",
    text: "New posts from the @handles you follow, what is trending and your communities show here, once each.",
  },
  chapter: {
    icon: "menuBook",
    title: "No Chapters here yet",
    text: "Long posts from the @handles you follow, what is trending and your communities show here, once each.",
  },
};

interface V4HomeProps {
  form: V4Form;
  onRefresh: () => void;
  withFlashes?: boolean;
}

/** What is new in public: of those whom the user follows, and of everybody. */
export function V4Home({ form, onRefresh, withFlashes = true }: V4HomeProps) {
  const here = usePlace();
  const feed = useApp(({ zidure }) => zidure.home.feed(form));
  // An unwanted broadcast turns into undefined here, so it leaves the list while the feed itself
  // may still hold it.
  const { broadcast, failed, gate, ledTo, loading, rows } = useApp(({ zidure }) => ({
    broadcast: feed.broadcast && !zidure.broadcasts.isUnwanted(feed.broadcast) ? feed.broadcast : undefined,
    failed: feed.failed,
    gate: zidure.access.publicGate,
    ledTo: feed.ledTo,
    loading: feed.loading,
    rows: feed.rows,
  }));
  // True only for clips while the desk isn't wide; for chapters it is false at any width.
  const opens = !useDesk().wide && form === "clip";
  // Takes the rows from the feed at the tap, not from the last render, so the callback stays the
  // same while rows come in. The index counts posts alone, without the broadcast that items has
  // among them.
  const onOpen = useCallback(
    (item: FeedItem) => void openV4ClipsFull(here, feed.rows, feed.rows.indexOf(item)),
    [here, feed],
  );
  // Whatever begin returns becomes the cleanup of the effect, due when another form brings another
  // feed or the page goes.
  useEffect(() => feed.begin(), [feed]);
  useNew(feed);
  const items = useMemo(() => withBroadcast(rows, broadcast), [broadcast, rows]);
  // Worked out from the rows without the broadcast, and looked up later by the row object itself,
  // not by its key.
  const tones = useMemo(() => tonesOf(rows), [rows]);
  return (
    <>
      <V4Pull busy={loading} onRefresh={onRefresh} />
      {withFlashes && (
        <>
          <V4FlashesRow />
          <V4Band />
        </>
      )}
      {rows.length > 0 ? (
        <div className={styles.rows}>
          <RowsInSight name={v4FormName(form)} items={items} keyOf={keyOf} scrollTo={ledTo}>
            {(item, tabIndex) => (
              <>
                {isBroadcast(item) ? (
                  <BroadcastTile broadcast={item} tabIndex={tabIndex} />
                ) : (
                  <FeedPost
                    item={item}
                    tone={tones.get(item)}
                    watchSeen
                    opens={opens}
                    onOpen={onOpen}
                    tabIndex={tabIndex}
                  />
                )}
                <V4Band />
              </>
            )}
          </RowsInSight>
        </div>
      ) : loading ? (
        <div className={styles.waiting} data-testid="v4-home-spinner">
          <ProgressRing size={28} label="Loading…" />
        </div>
      ) : failed ? (
        <V4Empty
          icon="wifiOff"
          title={gate ?? "Couldn't load feed. Check your connection."}
          action={{ label: "Retry", run: () => void feed.reload() }}
          testId="v4-home-failed"
        />
      ) : (
        <V4Empty {...empty[form]} action={{ label: "Refresh", run: onRefresh }} />
      )}
    </>
  );
}

/**
 * The prefix marks the ids of broadcasts: one with the id 7 gets "b:7", not a bare 7.
 */
function keyOf(item: FeedItem | Broadcast): string {
  return isBroadcast(item) ? `b:${item.id}` : feedKey(item);
}
