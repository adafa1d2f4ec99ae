import {
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { useLang } from "#ui/language/lang-scope.tsx";
import styles from "./rows-in-sight.module.css";

/** How many rows are drawn beyond each end of what is seen. */
const spare = 6;

interface RowsInSightProps<Item> {
  /** What the list is called, for those who don't see it. */
  name: string;
  items: readonly Item[];
  keyOf: (item: Item) => string;
  divided?: boolean;
  /** All rows have to be of one height. Each gives `tabIndex` to its buttons. */
  children: (item: Item, tabIndex: number) => ReactNode;
}

/**
 * A list of any length in something marked `data-scrolls`, of which only the rows in sight are drawn. Tab stops at one
 * row and the arrows lead to the others; that row stays drawn wherever it is, so the cursor is never lost.
 */
export function RowsInSight<Item>({ name, items, keyOf, divided, children }: RowsInSightProps<Item>) {
  const lang = useLang();
  const list = useRef<HTMLUListElement>(null);
  const { height, first, last, measure } = useSight(list, items.length);
  const [cursor, setCursor] = useState<{ key: string; index: number }>();
  const holdsCursor = useRef(false);

  const found = cursor ? items.findIndex((item) => keyOf(item) === cursor.key) : 0;
  const stop = found >= 0 ? found : Math.min(cursor?.index ?? 0, items.length - 1);
  const drawn = Array.from(
    { length: Math.max(0, Math.min(last, items.length) - first) },
    (_, i) => first + i,
  );
  if (stop < first) drawn.unshift(stop);
  if (stop >= last) drawn.push(stop);

  const focusStop = useCallback((how?: FocusOptions) => {
    list.current?.querySelector<HTMLElement>("button[tabindex='0']")?.focus(how);
  }, []);

  // When the row with the cursor goes, the one that takes its place gets it.
  useLayoutEffect(() => {
    const lost = document.activeElement === document.body || document.activeElement?.closest("[inert]");
    if (found < 0 && holdsCursor.current && lost) focusStop({ preventScroll: true });
  }, [found, focusStop]);

  function leave({ currentTarget }: FocusEvent): void {
    // From a sheet above the list the cursor comes back.
    holdsCursor.current = currentTarget.closest("[inert]") !== null;
  }

  function enter(key: string, index: number): void {
    holdsCursor.current = true;
    setCursor({ key, index });
  }

  function move(event: KeyboardEvent): void {
    const page = Math.max(1, last - first - 2 * spare - 1);
    const steps = {
      ArrowDown: 1,
      ArrowUp: -1,
      PageDown: page,
      PageUp: -page,
      End: Infinity,
      Home: -Infinity,
    };
    const step = steps[event.key as keyof typeof steps];
    if (!step || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    const index = Math.max(0, Math.min(stop + step, items.length - 1));
    flushSync(() => enter(keyOf(items[index] as Item), index));
    focusStop({ preventScroll: true });
    document.activeElement?.closest("li")?.scrollIntoView({ block: "nearest" });
  }

  return (
    <ul
      ref={list}
      className={styles.list}
      style={{ height: items.length * height }}
      aria-label={lang.tx(name)}
      data-divided={divided}
      onKeyDown={move}
      onBlur={leave}
    >
      {drawn.map((index) => {
        const item = items[index] as Item;
        const key = keyOf(item);
        return (
          <li
            key={key}
            ref={index === stop ? measure : undefined}
            style={{ top: index * height }}
            aria-posinset={index + 1}
            aria-setsize={items.length}
            onFocus={() => enter(key, index)}
          >
            {children(item, index === stop ? 0 : -1)}
          </li>
        );
      })}
    </ul>
  );
}

/** Which rows are worth drawing, and how high one is. `measure` is the `ref` of any of them. */
function useSight(list: { current: HTMLElement | null }, count: number) {
  const [height, setHeight] = useState(64);
  const [range, setRange] = useState({ first: 0, last: 0 });

  const measure = useCallback((row: HTMLElement | null) => {
    if (!row) return;
    // What is hidden has no height, and keeps its place for when it is seen again.
    const take = () => row.offsetHeight > 0 && setHeight(row.offsetHeight);
    const sizes = new ResizeObserver(take);
    sizes.observe(row);
    return () => sizes.disconnect();
  }, []);

  useLayoutEffect(() => {
    const rows = list.current;
    const scroller = rows?.closest("[data-scrolls]");
    if (!rows || !scroller) return;
    const look = () => {
      if (scroller.clientHeight === 0) return;
      const above = scroller.getBoundingClientRect().top - rows.getBoundingClientRect().top;
      const within = (row: number) => Math.max(0, Math.min(row, count));
      const first = within(Math.floor(above / height) - spare);
      const last = within(Math.ceil((above + scroller.clientHeight) / height) + spare);
      setRange((range) => (range.first === first && range.last === last ? range : { first, last }));
    };
    // In the frame of the scrolling itself, or a fast one would show a gap.
    const follow = () => flushSync(look);
    const sizes = new ResizeObserver(look);
    for (const element of [scroller, ...scroller.children]) sizes.observe(element);
    scroller.addEventListener("scroll", follow, { passive: true });
    look();
    return () => {
      sizes.disconnect();
      scroller.removeEventListener("scroll", follow);
    };
  }, [list, count, height]);

  return { ...range, height, measure };
}
