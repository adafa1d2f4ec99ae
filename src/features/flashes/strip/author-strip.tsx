/*
 * Lays out authors in a row that scrolls sideways, with a button at the end that opens the full
 * list. The strip knows nothing of what an author is: the caller gives the key and draws each one,
 * usually as a bubble. Only the first of them are drawn to begin with, and scrolling near the end
 * raises that number.
 */
import { type ReactNode, type UIEvent, useState } from "react";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./author-strip.module.css";

const drawnAtOnce = 20;

interface AuthorStripProps<Author> {
  authors: readonly Author[];
  /**
   * Must differ for each author and stay the same between renders, since React matches the list
   * items by it.
   */
  keyOf: (author: Author) => string;
  children: (author: Author) => ReactNode;
  /** Stands before them all. */
  first?: ReactNode;
  /** Opens the list of them all. */
  onShowAll: () => void;
  className?: string | undefined;
  testId: string;
  allTestId?: string;
}

/** Whose Flashes can be watched, side by side: an `AuthorBubble` for each. */
export function AuthorStrip<Author>({
  authors,
  keyOf,
  children,
  first,
  onShowAll,
  className = "",
  testId,
  allTestId,
}: AuthorStripProps<Author>) {
  const lang = useLang();
  // Hundreds would slow down every change around them. More are drawn when the user comes near them.
  const [drawn, setDrawn] = useState(drawnAtOnce);

  // Adds to the count of the current render, so several scroll events before the next render add
  // 20 only once. The count may pass the number of authors, where the slice just gives them all.
  function drawMore({ currentTarget }: UIEvent): void {
    const { clientWidth, scrollLeft, scrollWidth } = currentTarget;
    // True when less than one visible width is left. With 1400 in all, 400 visible and 650
    // scrolled, 350 are left, so 20 more are drawn. In right-to-left layouts scrollLeft is
    // negative, hence the absolute value.
    if (scrollWidth - Math.abs(scrollLeft) - clientWidth < clientWidth) setDrawn(drawn + drawnAtOnce);
  }

  return (
    <div className={`${styles.strip} ${className}`} data-testid={testId}>
      <ul className={styles.authors} aria-label={lang.tx("Flashes")} onScroll={drawMore}>
        {first && <li>{first}</li>}
        {authors.slice(0, drawn).map((author) => (
          <li key={keyOf(author)}>{children(author)}</li>
        ))}
      </ul>
      <TipButton className={styles.all} label="All Flashes" data-testid={allTestId} onClick={onShowAll}>
        <GradientIcon name="bolt" size={24} />
      </TipButton>
    </div>
  );
}

interface AuthorBubbleProps {
  name: Words;
  onTap: () => void;
  onLongPress?: (() => void) | undefined;
  testId: string;
  /** The author's picture in its ring. */
  children: ReactNode;
}

export function AuthorBubble({ name, onTap, onLongPress, testId, children }: AuthorBubbleProps) {
  // Spread before onClick on the button, so a tap always ends in onTap.
  const press = useLongPress(onLongPress);
  return (
    <button type="button" className={styles.bubble} data-testid={testId} {...press} onClick={onTap}>
      {children}
      <Text {...worded(name)} maxLines={1} className={styles.name} />
    </button>
  );
}
