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

/** Tab stops at one item of a list, `stop`, and other keys lead from there to the rest. */
export function useCursor<Item>(
  list: RefObject<HTMLElement | null>,
  { items, keyOf }: Pick<ItemsProps<Item>, "items" | "keyOf">,
) {
  const [cursor, setCursor] = useState<{ key: string; index: number }>();
  const holdsCursor = useRef(false);
  const found = cursor ? items.findIndex((item) => keyOf(item) === cursor.key) : 0;
  const stop = found >= 0 ? found : Math.min(cursor?.index ?? 0, items.length - 1);

  const focusStop = useCallback(() => {
    list.current?.querySelector<HTMLElement>("[tabindex='0']")?.focus({ preventScroll: true });
  }, [list]);

  // When the item with the cursor goes, the one that takes its place gets it.
  useLayoutEffect(() => {
    const lost = document.activeElement === document.body || document.activeElement?.closest("[inert]");
    if (found < 0 && holdsCursor.current && lost) focusStop();
  }, [found, focusStop]);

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
        if (!step || event.altKey || event.ctrlKey || event.metaKey) return;
        event.preventDefault();
        const index = Math.max(0, Math.min(stop + step, items.length - 1));
        flushSync(() => enter(index));
        focusStop();
        reveal(index);
      },
      onBlur({ currentTarget }: FocusEvent) {
        // A sheet that opens above the list takes the cursor only until it closes.
        holdsCursor.current = currentTarget.closest("[inert]") !== null;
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
