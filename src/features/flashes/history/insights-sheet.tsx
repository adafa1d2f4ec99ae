/*
 * Shows who viewed, answered and reacted to one Flash, on three pages in a scroller under a row of
 * tabs. The scroll position leads: a click or focus on a tab only scrolls, and the scrolling then
 * marks the tab. Arrow keys move the focus, which takes the same path. The names are read from the
 * app state by id.
 */
import { type KeyboardEvent, type ReactNode, type UIEvent, useId, useRef, useState } from "react";
import { useAppData } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { EmojiGlyph } from "#ui/emoji/emoji-glyph.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./insights-sheet.module.css";

/**
 * The order counts: an index in here is also the place of the tab in its bar and of the page in
 * the scroller.
 */
const tabs = ["Viewed", "Replied", "Reacted"] as const;

type Tab = (typeof tabs)[number];

/** Who has seen one of the user's Flashes, and who has answered it. */
export function InsightsSheet({ id }: { id: string }) {
  const strip = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState<Tab>("Viewed");
  const group = useId();
  const idOf = (tab: Tab) => `${group}-${tab}`;
  const item = useAppData(({ flashes }) => flashes.list.byId(id));
  // The item may be gone by now, for instance deleted; the pages are then empty instead of
  // failing.
  const { reactions = new Map<string, string>(), repliers = [], viewers = [] } = item ?? {};
  const pages: Record<Tab, ReactNode> = {
    Viewed: <Names of={viewers} none="No views yet" />,
    Replied: <Names of={repliers} none="No replies yet" />,
    Reacted: <Names of={[...reactions.keys()]} emoji={reactions} none="No reactions yet" />,
  };

  /** The tabs follow the pages, whatever has moved those. In languages from right to left the place of a scroller is negative. */
  function follow({ currentTarget: { clientWidth, scrollLeft } }: UIEvent): void {
    // At a width of 400, a position of 250 gives 0.625 and so page 1, "Replied"; -800 gives page
    // 2, "Reacted". Without a width the division finds no tab, and the choice stays.
    const nearest = tabs[Math.round(Math.abs(scrollLeft) / clientWidth)];
    if (nearest) setShown(nearest);
  }

  function turnTo(tab: Tab): void {
    const pages = strip.current;
    const page = strip.current?.children[tabs.indexOf(tab)];
    if (!pages || !page) return;
    // Measured on the screen, so it holds in both directions of writing. With the scroller at 20
    // and the page at 820, the distance is 800, which is added to the present position.
    const distance = page.getBoundingClientRect().left - pages.getBoundingClientRect().left;
    // Not by the distance: that would stop at the page in between.
    pages.scrollTo({ left: pages.scrollLeft + distance });
  }

  function steer(event: KeyboardEvent<HTMLElement>): void {
    const { altKey, ctrlKey, currentTarget: bar, key, metaKey, target } = event;
    const forward = getComputedStyle(bar).direction === "rtl" ? -1 : 1;
    // Other keys give undefined and are left alone, as are combinations such as Alt with an arrow,
    // which browsers use themselves.
    const step = { ArrowLeft: -forward, ArrowRight: forward, Home: -Infinity, End: Infinity }[key];
    if (!step || altKey || ctrlKey || metaKey) return;
    event.preventDefault();
    const at = [...bar.children].indexOf(target as Element) + step;
    // Stops at the ends instead of going round: from the last tab 2 + 1 is cut to 2, and Home's
    // -Infinity to 0. The focus then calls `turnTo`.
    (bar.children[Math.max(0, Math.min(at, tabs.length - 1))] as HTMLElement).focus();
  }

  return (
    <div className={styles.sheet} data-testid="vazad-insights">
      <SheetGrabber />
      <div className={styles.title}>
        <Text as="h2">Vazad insights</Text>
        <SheetCloseButton />
      </div>
      <div className={styles.tabs} role="tablist" onKeyDown={steer}>
        {tabs.map((tab) => (
          <button
            key={tab}
            id={idOf(tab)}
            type="button"
            className={styles.tab}
            role="tab"
            aria-selected={tab === shown}
            aria-controls={`${idOf(tab)}-page`}
            tabIndex={tab === shown ? 0 : -1}
            onFocus={() => turnTo(tab)}
            onClick={() => turnTo(tab)}
          >
            <Text>{tab}</Text>
          </button>
        ))}
      </div>
      <div ref={strip} className={styles.pages} onScroll={follow}>
        {tabs.map((tab) => (
          <div
            key={tab}
            id={`${idOf(tab)}-page`}
            className={styles.page}
            role="tabpanel"
            aria-labelledby={idOf(tab)}
            tabIndex={tab === shown ? 0 : -1}
            data-scrolls
          >
            {pages[tab]}
          </div>
        ))}
      </div>
    </div>
  );
}

interface NamesProps {
  /**
   * They serve as React keys too, so none may occur twice. `Responses` collects them in sets and a
   * map.
   */
  of: readonly string[];
  /** The emoji with which each of them reacted. */
  emoji?: ReadonlyMap<string, string>;
  none: string;
}

/**
 * With `emoji` each name is followed by its reaction; without it a person icon goes before the
 * name.
 */
function Names({ emoji, none, of }: NamesProps) {
  if (of.length === 0) return <Text className={styles.none}>{none}</Text>;
  return (
    <ul className={styles.names}>
      {of.map((name) => (
        <li key={name}>
          {!emoji && <Icon name="person" size={20} />}
          <Text verbatim maxLines={1} className={styles.name}>
            {name}
          </Text>
          {emoji && <EmojiGlyph emoji={emoji.get(name) ?? ""} size={20} />}
        </li>
      ))}
    </ul>
  );
}
