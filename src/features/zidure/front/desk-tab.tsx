/*
 * Lays out one tab as a column of pages, with an optional panel beside it. In a wide window,
 * unless the page is full, a wheel turned over the empty ground is passed on to whatever scrolls
 * in the column.
 */
import { useRef, type WheelEvent } from "react";
import { PageArea } from "#ui/over/page-stack.tsx";
import { PlaceScope } from "#ui/over/place-scope.tsx";
import { SightScope } from "#ui/reach.tsx";
import styles from "./desk-tab.module.css";
import type { publicPages } from "./public-pages.tsx";
import { areaOf, type PublicTab } from "./zidure-front.ts";

interface V4DeskTabProps {
  tab: PublicTab;
  page: NonNullable<ReturnType<typeof publicPages.get>>;
  shown: boolean;
  wide: boolean;
  hasPanels: boolean;
}

/** One tab with the pages that cover it: the whole of a narrow window, a column of a wide one. */
export function V4DeskTab({
  tab,
  page: { Page, Beside, full = false },
  shown,
  wide,
  hasPanels,
}: V4DeskTabProps) {
  const column = useRef<HTMLDivElement>(null);

  /** What lies beside the column scrolls what is in it. */
  function scroll({ target, deltaY }: WheelEvent): void {
    // Wheel events from the column and the panel bubble up to here too, and the browser scrolls
    // those itself. The event sent below also comes back through here, and this check keeps it
    // from being sent again without end.
    if (!(target instanceof Element) || target.closest(`.${styles.column}, .${styles.beside}`)) return;
    // The middle of the column finds the page that lies in front, not one that it covers: left 400
    // and width 600 give 700.
    const { height = 0, left = 0, top = 0, width = 0 } = column.current?.getBoundingClientRect() ?? {};
    const inFront = document.elementFromPoint(left + width / 2, top + height / 2);
    const scroller = inFront?.closest("[data-scrolls]");
    // Pages that fill the column turn by themselves.
    const turn = new window.WheelEvent("wheel", { bubbles: true, cancelable: true, deltaY });
    // An event sent by a script scrolls nothing by itself, hence scrollBy. dispatchEvent gives
    // false if a listener prevented the default, and then the page has done its own turning.
    if (scroller?.dispatchEvent(turn)) scroller.scrollBy({ top: deltaY });
  }

  return (
    <div
      className={styles.tab}
      data-shown={shown}
      data-testid={`v4-desk-tab-${tab}`}
      onWheel={wide && !full ? scroll : undefined}
    >
      <SightScope shown={shown}>
        <div ref={column} className={styles.column} data-full={full || !wide}>
          <PageArea name={areaOf(tab)}>
            <Page />
          </PageArea>
        </div>
        {hasPanels && Beside && (
          <aside className={styles.beside}>
            <PlaceScope area={areaOf(tab)}>
              <Beside />
            </PlaceScope>
          </aside>
        )}
      </SightScope>
    </div>
  );
}
