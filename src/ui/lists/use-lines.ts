import {
  defaultRangeExtractor,
  measureElement,
  observeElementRect,
  type Range,
  useVirtualizer,
} from "@tanstack/react-virtual";
import { type RefObject, useCallback, useLayoutEffect, useState } from "react";

interface Lines {
  count: number;
  /** The height of a line that hasn't been measured. */
  height: number;
  /** What a measured height is remembered by. All lines are laid out anew whenever this is another function. */
  keyAt?: (line: number) => string;
  gap?: number;
  /** How many lines are drawn beyond each end of what is seen. */
  spare: number;
  /** This line is drawn wherever it is. */
  kept: number;
  /** Another line that is drawn wherever it is, if there is any. */
  held?: number;
  /** What comes or goes above the first line in sight doesn't move it. */
  steady?: boolean;
}

/** Works out which lines of a list are in sight, within the nearest element around it that has `data-scrolls`. */
export function useLines(
  list: RefObject<HTMLElement | null>,
  { count, height, keyAt, gap = 0, spare, kept, held = -1, steady = false }: Lines,
) {
  const above = useRoomAbove(list);
  const lines = useVirtualizer<Element, HTMLElement>({
    count,
    gap,
    overscan: spare,
    scrollMargin: above,
    anchorTo: steady ? "end" : "start",
    // Otherwise whoever is at the end would be taken along when that grows.
    scrollEndThreshold: -1,
    getScrollElement: () => scrollerOf(list.current),
    estimateSize: () => height,
    // biome-ignore lint/correctness/useExhaustiveDependencies: only a new function here makes it take a new height
    getItemKey: useCallback((line: number) => keyAt?.(line) ?? line, [keyAt, height]),
    rangeExtractor: useCallback(
      (range: Range) => {
        const others = [kept, held].filter((line) => line >= 0 && line < range.count);
        return [...new Set([...defaultRangeExtractor(range), ...others])].sort((a, b) => a - b);
      },
      [kept, held],
    ),
    // In a hidden tab everything has a height of 0. Ignoring that keeps the list's place for when it is shown again.
    observeElementRect: (instance, take) =>
      observeElementRect(instance, (rect) => rect.height > 0 && take(rect)),
    measureElement: (element, entry, instance) =>
      measureElement(element, entry, instance) ||
      (instance.measurementsCache[instance.indexFromElement(element)]?.size ?? height),
  });
  const drawn = lines.getVirtualItems().map(({ index, start }) => ({ line: index, top: start - above }));
  return {
    drawn,
    totalHeight: lines.getTotalSize(),
    /** How many lines Page Up and Page Down move. */
    page: Math.max(1, lines.range ? lines.range.endIndex - lines.range.startIndex : 0),
    /** The `ref` of a line that has `data-index`, where its height isn't known beforehand. */
    measure: lines.measureElement,
    reveal: (line: number) => lines.scrollToIndex(line),
  };
}

function scrollerOf(list: HTMLElement | null): Element | null {
  return list?.closest("[data-scrolls]") ?? null;
}

/** The height of all that is scrolled along above the list: cards, headings, other lists. */
function useRoomAbove(list: RefObject<HTMLElement | null>): number {
  const [above, setAbove] = useState(0);
  useLayoutEffect(() => {
    const lines = list.current;
    const scroller = scrollerOf(list.current);
    if (!lines || !scroller) return;
    const look = () => {
      if (scroller.clientHeight === 0) return;
      const distance = lines.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
      setAbove(Math.round(distance + scroller.scrollTop));
    };
    const sizes = new ResizeObserver(look);
    for (const element of [scroller, ...scroller.children]) sizes.observe(element);
    look();
    return () => sizes.disconnect();
  }, [list]);
  return above;
}
