/*
 * Lays out two shelves of long posts, one for those with a clip and one for the rest. The posts,
 * the loading flag and the failure live in the shared shelf store, which is asked when this is
 * first shown; here they are filtered by what the user wants. The measured width decides the
 * number of columns, and with it how many cards make a page. Each shelf keeps its own page, tied
 * to the array of items it was turned for.
 */
import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useInSight } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4RefreshButton } from "../elements/pages/refreshing.tsx";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import { feedKey } from "../feeds/feed-item.ts";
import { useNew } from "../feeds/use-new.ts";
import { DeskHeader } from "../front/desk-header.tsx";
import { echoesRoute } from "../front/routes.tsx";
import { useShownWidth } from "../front/use-shown-width.ts";
import { V4ChaptersAll } from "./chapters-all.tsx";
import { ReadCard, VideoCard } from "./shelf-cards.tsx";
import styles from "./shelves.module.css";
import { layoutFor, type ShelfItem } from "./shelves.ts";

/** The long posts on two shelves, for a window that is wide enough. */
export function V4DeskChapters() {
  const here = usePlace();
  const ground = useRef<HTMLDivElement>(null);
  const { shelf } = useAppState().zidure;
  const { failed, loading } = useApp(() => ({ failed: shelf.failed, loading: shelf.loading }));
  const watch = useApp(({ zidure }) => shelf.shelves.watch.filter(({ card }) => zidure.wants(card)));
  const read = useApp(({ zidure }) => shelf.shelves.read.filter(({ card }) => zidure.wants(card)));
  // A shown width of 908 leaves 860 after the margin of 48, which is just enough for three
  // columns. The canvas gets this same width, so columns and space agree.
  const { columns, width } = layoutFor(useShownWidth(ground, useInSight()));
  // Counts what is left after the filter, while the store sets its failure by the unfiltered
  // shelves. If all posts are filtered out, a failed reload therefore shows the empty shelves and
  // not the error.
  const isEmpty = watch.length + read.length === 0;
  // Does nothing once the store has been asked, so coming back to the tab keeps the posts that are
  // there.
  useEffect(() => shelf.begin(), [shelf]);
  useNew(shelf);
  const all = useAction(() => echoesRoute(here, V4ChaptersAll, {}));

  const reload = () => void shelf.reload();
  const bar = (
    <DeskHeader name="v4-chapters" hint="Search Chapters" form="chapter">
      <V4RefreshButton busy={loading} onRefresh={reload} />
    </DeskHeader>
  );
  // The order of the cases matters. A reload with cards in place leaves them standing, since the
  // spinner also needs empty shelves. The store clears its failure when a reload begins, so Retry
  // leads from the error to the spinner.
  return (
    <PageScaffold appBar={bar}>
      <div ref={ground} className={styles.canvas} style={{ width }} data-testid="v4-chapters-canvas">
        {isEmpty && loading ? (
          <div className={styles.waiting} data-testid="v4-chapters-spinner">
            <ProgressRing size={28} label="Loading…" />
          </div>
        ) : failed ? (
          <V4Empty
            icon="wifiOff"
            title="Couldn't load feed. Check your connection."
            action={{ label: "Retry", run: reload }}
            testId="v4-chapters-failed"
          />
        ) : (
          <>
            <Shelf
              name="watch"
              title="Watch"
              none="Chapters with video show here."
              rows={1}
              columns={columns}
              items={watch}
              card={(item) => <VideoCard key={feedKey(item.card)} item={item} />}
            />
            <Shelf
              name="read"
              title="Listen and read"
              none="Chapters to listen to and to read show here."
              rows={2}
              columns={columns}
              items={read}
              card={(item) => <ReadCard key={feedKey(item.card)} item={item} />}
              seeAll={() => void all.run()}
            />
          </>
        )}
      </div>
    </PageScaffold>
  );
}

interface ShelfProps<Item> {
  name: "watch" | "read";
  title: string;
  /** Stands there while it is empty. */
  none: string;
  /**
   * Together with the columns this makes the page: two rows of three columns hold six cards.
   */
  rows: number;
  columns: number;
  items: readonly Item[];
  /**
   * Its result goes straight into a list, so it has to carry its own key.
   */
  card: (item: Item) => ReactNode;
  /**
   * Without it there is no button, and an empty shelf has none either.
   */
  seeAll?: () => void;
}

/**
 * Generic so that the shelf of clips can hand its narrower items to a card that accepts no
 * community posts.
 */
function Shelf<Item extends ShelfItem>({
  card,
  columns,
  items,
  name,
  none,
  rows,
  seeAll,
  title,
}: ShelfProps<Item>) {
  // With the items that it belongs to: new ones are shown from their beginning.
  const [turned, turn] = useState({ items, page: 0 });
  const size = rows * columns;
  // The index of the last page. Seven items at six to a page give 1; no items would give -1, which
  // is raised to 0 so that both arrows are disabled.
  const last = Math.max(0, Math.ceil(items.length / size) - 1);
  // A wider window makes fewer pages, so the stored one may lie past the end. With seven items in
  // one column and two rows, page 3 is the last; with three columns it is shown as page 1. The
  // stored number stays, so narrowing the window again brings page 3 back.
  const page = turned.items === items ? Math.min(turned.page, last) : 0;
  // Takes the page to go to, and is disabled where that page doesn't exist. The items are stored
  // along with it, or the next render would take them for new ones and go back to page 0.
  const arrow = (way: "prev" | "next", to: number) => (
    <IconButton
      icon={way === "prev" ? "chevronLeft" : "chevronRight"}
      size={24}
      label={way === "prev" ? "Previous" : "Next"}
      disabled={to < 0 || to > last}
      data-testid={`v4-shelf-${name}-${way}`}
      onClick={() => turn({ items, page: to })}
    />
  );
  return (
    <section className={styles.shelf} data-testid={`v4-shelf-${name}`}>
      <header>
        <Text as="h2" maxLines={1}>
          {title}
        </Text>
        {seeAll && items.length > 0 && (
          <button type="button" className={styles.all} data-testid={`v4-shelf-${name}-all`} onClick={seeAll}>
            <Text>See all</Text>
          </button>
        )}
        {arrow("prev", page - 1)}
        {arrow("next", page + 1)}
      </header>
      {items.length === 0 ? (
        <Text as="p" className={styles.none} data-testid={`v4-shelf-${name}-none`}>
          {none}
        </Text>
      ) : (
        <div className={styles.cards} style={{ "--columns": columns } as CSSProperties}>
          {items.slice(page * size, (page + 1) * size).map(card)}
        </div>
      )}
    </section>
  );
}
