/*
 * Lays the posts out as a column of pages and remembers in `at` which one is in view. Scrolling
 * writes `at` through `follow`, and a change of height goes the other way, with `settle` scrolling
 * back to `at`. The keys only scroll, so they too change `at` by way of the scroll event. Only the
 * page at `at` and its direct neighbours hold a drawn post.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useLang } from "#ui/language/lang-scope.tsx";
import { useInReach } from "#ui/reach.tsx";
import styles from "./clips-full.module.css";
import { type FeedItem, feedKey } from "./feed-item.ts";
import { FeedPost, tonesOf } from "./feed-post.tsx";

interface V4ClipsFullProps {
  items: readonly FeedItem[];
  /** The place of the post to begin with. */
  first: number;
}

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, PageDown: 1, ArrowUp: -1, PageUp: -1 };

/** The posts of a feed, each over the whole page. One turns them by a finger, the wheel, or Up and Down. */
export function V4ClipsFull({ items, first }: V4ClipsFullProps) {
  const lang = useLang();
  const pages = useRef<HTMLDivElement>(null);
  // A place outside the list is moved to its nearest end: with 5 posts, 9 becomes 4. The inner
  // `Math.max` keeps an empty list at 0 instead of -1.
  const [at, setAt] = useState(() => Math.min(Math.max(first, 0), Math.max(0, items.length - 1)));
  const tones = useMemo(() => tonesOf(items), [items]);
  const inReach = useInReach();

  // An effect event, so that the observer, made only once, still reads the latest `at`. The jump
  // is instant because a smooth one would pass other pages and let `follow` change `at` on the
  // way.
  const settle = useEffectEvent(() => {
    const { clientHeight = 0 } = pages.current ?? {};
    pages.current?.scrollTo({ top: at * clientHeight, behavior: "instant" });
  });
  // The pages change their height with the window, and the post stays.
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => settle());
    if (pages.current) observer.observe(pages.current);
    settle();
    return () => observer.disconnect();
  }, []);

  function follow(): void {
    const { clientHeight = 0, scrollTop = 0 } = pages.current ?? {};
    // Without a height there is no page to count, and 0 / 0 would give NaN. At a height of 800, a
    // scrollTop of 1300 is 1.625 pages, so `at` becomes 2.
    if (clientHeight > 0) setAt(Math.min(items.length - 1, Math.round(scrollTop / clientHeight)));
  }

  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey, target } = event;
    const step = steps[key];
    if (!step || altKey || ctrlKey || metaKey || shiftKey || defaultPrevented) return;
    // These use the same keys for themselves.
    if ((target as Element).closest?.("input, textarea, [role=slider], [role=menu]")) return;
    event.preventDefault();
    // A long post is read to its end first.
    const post = pages.current?.children[at]?.querySelector("[data-scrolls]");
    const { clientHeight = 0, scrollHeight = 0, scrollTop = 0 } = post ?? {};
    const left = step > 0 ? scrollHeight - clientHeight - scrollTop : scrollTop;
    // With 600 pixels left of a post 800 high, Down asks for 640 and the browser stops at the end;
    // the next press turns the page. One pixel is let go, since scrollTop may be a fraction while
    // the heights are whole.
    if (post && left > 1) return post.scrollBy({ top: step * clientHeight * 0.8, behavior: "smooth" });
    // Before the first page and after the last there is no child, so nothing moves.
    pages.current?.children[at + step]?.scrollIntoView({ behavior: "smooth" });
  });
  useEffect(() => {
    if (!inReach) return;
    const over = new AbortController();
    window.addEventListener("keydown", (event) => press(event), { signal: over.signal });
    return () => over.abort();
  }, [inReach]);

  return (
    <section aria-label={lang.tx("Clips")} style={{ height: "100%" }} data-testid="v4-clips-full">
      <div
        ref={pages}
        className={styles.pages}
        data-scrolls
        data-testid="v4-clips-full-pages"
        onScroll={follow}
      >
        {items.map((item, index) => (
          <div key={feedKey(item)} className={styles.page} data-testid={`v4f-${feedKey(item)}`}>
            {Math.abs(index - at) <= 1 && (
              <FeedPost item={item} tone={tones.get(item)} full watchSeen tabIndex={0} />
            )}
          </div>
        ))}
      </div>
    </section>
  );
}
