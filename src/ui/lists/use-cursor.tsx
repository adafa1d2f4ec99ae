import {
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import type { Words } from "../language/lang.ts";
import { giveCursor } from "../reach.tsx";

/** What lists and grids have in common. */
export interface ItemsProps<Item> {
  /** The list's name for screen readers. */
  name: Words;
  items: readonly Item[];
  keyOf: (item: Item) => string;
  /** Each item gives `tabIndex` to its buttons. */
  children: (item: Item, tabIndex: number) => ReactNode;
}

/** By how many items a key moves the cursor. */
type Steps = Partial<Record<string, number>>;

/**
 * For an item that is a tab stop itself. While it is none, Tab passes over all that is in it as well, which browsers do only for
 * what stands in a slot.
 */
export function keepsTabs(item: HTMLElement | null): void {
  if (item && !item.shadowRoot) item.attachShadow({ mode: "open" }).append(document.createElement("slot"));
}

interface CursorOptions<Item> extends Pick<ItemsProps<Item>, "items" | "keyOf"> {
  /** In a list that is scrolled without its cursor: the items that can take it, and where Tab comes in. */
  near?: { readonly from: number; readonly to: number; readonly entry: number };
}

/** Tab stops at one item of a list, `stop`, and other keys lead from there to the rest. */
export function useCursor<Item>(
  list: RefObject<HTMLElement | null>,
  { items, keyOf, near }: CursorOptions<Item>,
) {
  const [cursor, setCursor] = useState<{ key: string; index: number }>();
  const holdsCursor = useRef(false);
  const found = cursor ? items.findIndex((item) => keyOf(item) === cursor.key) : 0;
  const place = found >= 0 ? found : Math.min(cursor?.index ?? 0, items.length - 1);
  const stop = near && (!cursor || place < near.from || place >= near.to) ? near.entry : place;

  // Looks in that item only: others may have sliders, which are always tab stops.
  const stopIn = useCallback(
    (index: number) =>
      list.current?.querySelector<HTMLElement>(`:scope > [aria-posinset="${index + 1}"] [tabindex="0"]`),
    [list],
  );

  // When the item with the cursor goes, the one that takes its place gets it.
  useLayoutEffect(() => {
    const lost = document.activeElement === document.body || document.activeElement?.closest("[inert]");
    const next = found < 0 && holdsCursor.current && lost && stopIn(stop);
    if (next) giveCursor(next);
  }, [found, stop, stopIn]);

  function enter(index: number): void {
    holdsCursor.current = true;
    setCursor({ key: keyOf(items[index] as Item), index });
  }

  return {
    stop,

    /** For the element of the list. `reveal` scrolls to an item. */
    listProps: (steps: Steps, reveal: (index: number) => void) => ({
      onKeyDown(event: KeyboardEvent) {
        const step = { Home: -Infinity, End: Infinity, ...steps }[event.key];
        // With Shift, they select text.
        if (!step || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
        event.preventDefault();
        const index = Math.max(0, Math.min(stop + step, items.length - 1));
        flushSync(() => enter(index));
        stopIn(index)?.focus({ preventScroll: true });
        reveal(index);
      },
      onBlur({ currentTarget, relatedTarget }: FocusEvent) {
        // A sheet that opens above the list takes the cursor only until it closes.
        holdsCursor.current = currentTarget.closest("[inert]") !== null;
        if (near && !holdsCursor.current && !currentTarget.contains(relatedTarget)) setCursor(undefined);
      },
    }),

    /** For the element of each item that is drawn. */
    itemProps: (index: number) => ({
      "aria-posinset": index + 1,
      "aria-setsize": items.length,
      onFocus: () => enter(index),
    }),
  };
}
