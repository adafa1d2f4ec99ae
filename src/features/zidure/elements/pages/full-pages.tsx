import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { RowScope, useHeldRow } from "#ui/lists/held-row.tsx";
import { useInReach } from "#ui/reach.tsx";
import styles from "./full-pages.module.css";
import { WheelMovement } from "./wheel-movement.ts";

interface FullPagesProps<Item> {
  items: readonly Item[];
  /** The place of the one in front. */
  at: number;
  onTurn: (at: number) => void;
  testId: string;
  pageId: (item: Item) => string;
  /** Draws the one in front and its neighbours, and one in which something sounds. */
  children: (item: Item, inFront: boolean) => ReactNode;
}

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, PageDown: 1, ArrowUp: -1, PageUp: -1 };

/** Pages below each other that fill what they lie in. One turns them by a finger, the wheel, or Up and Down. */
export function FullPages<Item>({ items, at, onTurn, testId, pageId, children }: FullPagesProps<Item>) {
  const { clock } = useAppState();
  const pages = useRef<HTMLDivElement>(null);
  /** Where the last key leads, while the page is still on its way: the next key goes on from there. */
  const aim = useRef<{ page: number; from: number }>(undefined);
  const [movement] = useState(() => new WheelMovement(clock));
  const inReach = useInReach();
  const [held, hold] = useHeldRow();

  const settle = useEffectEvent(() => {
    const { clientHeight = 0 } = pages.current ?? {};
    pages.current?.scrollTo({ top: at * clientHeight, behavior: "instant" });
  });
  // The pages change their height with the window, and the one in front stays.
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => settle());
    if (pages.current) observer.observe(pages.current);
    settle();
    return () => observer.disconnect();
  }, []);

  /** Where the pages stand now, also while `at` is still on its way here. */
  function inFront(): number {
    const { clientHeight = 0, scrollTop = 0 } = pages.current ?? {};
    return clientHeight > 0 ? Math.min(items.length - 1, Math.round(scrollTop / clientHeight)) : at;
  }

  /** A long page is read to its end first. Gives it while there is more in this direction. */
  function unread(page: number, step: number): Element | undefined {
    const long = pages.current?.children[page]?.querySelector("[data-scrolls]") ?? undefined;
    const { clientHeight = 0, scrollHeight = 0, scrollTop = 0 } = long ?? {};
    return (step > 0 ? scrollHeight - clientHeight - scrollTop : scrollTop) > 1 ? long : undefined;
  }

  function turnTo(page: number): void {
    const { children, scrollTop = 0 } = pages.current ?? {};
    const next = children?.item(page);
    if (!(next instanceof HTMLElement)) return;
    aim.current = { page, from: scrollTop };
    next.scrollIntoView({ behavior: "smooth" });
    // Otherwise the next key would press what the user has left behind.
    if (!pages.current?.contains(document.activeElement)) return;
    next.inert = false;
    next.focus({ preventScroll: true });
  }

  /** Turns the pages by the wheel. One notch is less than half a page, and the browser would lead back to where it began. */
  const wheel = useEffectEvent((event: WheelEvent) => {
    const { cancelable, ctrlKey, deltaX, deltaY } = event;
    const step = Math.sign(deltaY);
    const isUpright = Math.abs(deltaY) > Math.abs(deltaX);
    const mayTurn = () => cancelable && isUpright && !ctrlKey && !unread(inFront(), step);
    const { turns, now } = movement.add(deltaY, mayTurn);
    if (!turns) return;
    event.preventDefault();
    const from = aim.current?.page ?? inFront();
    if (now && !unread(from, step)) turnTo(from + step);
  });
  useEffect(() => {
    const over = new AbortController();
    const { signal } = over;
    pages.current?.addEventListener("wheel", (event) => wheel(event), { passive: false, signal });
    return () => over.abort();
  }, []);

  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, repeat, shiftKey, target } = event;
    const step = steps[key];
    if (!step || altKey || ctrlKey || metaKey || shiftKey || defaultPrevented) return;
    if ((target as Element).closest?.("input, textarea, [role=slider], [role=menu]")) return;
    event.preventDefault();
    // A key that is held turns the pages as they come.
    const from = (repeat ? undefined : aim.current?.page) ?? inFront();
    const long = unread(from, step);
    if (long) long.scrollBy({ top: step * long.clientHeight * 0.8, behavior: "smooth" });
    else turnTo(from + step);
  });
  // At once: a key that follows what the user sees must not be lost.
  useLayoutEffect(() => {
    if (!inReach) return;
    const over = new AbortController();
    window.addEventListener("keydown", (event) => press(event), { signal: over.signal });
    return () => over.abort();
  }, [inReach]);

  return (
    <div
      ref={pages}
      className={styles.pages}
      data-scrolls
      data-testid={testId}
      onScroll={() => onTurn(inFront())}
      onScrollEnd={({ currentTarget }) => {
        // The end of the last turn may come when the next has only begun.
        if (currentTarget.scrollTop !== aim.current?.from) aim.current = undefined;
      }}
    >
      {items.map((item, index) => (
        <div
          key={pageId(item)}
          className={styles.page}
          // The Tab key leads on from the one in front.
          inert={index < at}
          tabIndex={-1}
          data-testid={pageId(item)}
        >
          {(Math.abs(index - at) <= 1 || pageId(item) === held) && (
            <RowScope row={pageId(item)} hold={hold}>
              {children(item, index === at)}
            </RowScope>
          )}
        </div>
      ))}
    </div>
  );
}
