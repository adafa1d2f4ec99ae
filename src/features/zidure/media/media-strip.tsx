import { type ReactNode, useRef, useState } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./media-strip.module.css";

interface StripPage {
  readonly key: string;
  /** What a screen reader calls it. */
  readonly label: string;
  readonly testId: string;
  /** Without it there is nothing to open yet. */
  readonly onTap: (() => void) | undefined;
  readonly content: ReactNode;
}

interface MediaStripProps {
  pages: readonly StripPage[];
  /** Without one, it is as high as it is wide. */
  height?: number;
}

/** What a post shows beside its words, a page for each. Its height is the same before they are there. */
export function MediaStrip({ pages, height }: MediaStripProps) {
  const strip = useRef<HTMLDivElement>(null);
  const [page, setPage] = useState(0);
  const count = pages.length;
  if (count === 0) return null;

  /** Finds the page in sight. In languages from right to left the place of a scroller is negative. */
  function settle(): void {
    const { clientWidth = 0, scrollLeft = 0 } = strip.current ?? {};
    if (clientWidth > 0) setPage(Math.min(count - 1, Math.round(Math.abs(scrollLeft) / clientWidth)));
  }

  function turn(step: number): void {
    strip.current?.children[page + step]?.scrollIntoView({ block: "nearest", inline: "start" });
  }

  return (
    <div className={styles.carousel}>
      <div className={styles.frame} style={height === undefined ? { aspectRatio: 1 } : { height }}>
        <div ref={strip} className={styles.strip} onScroll={settle} data-testid="media-strip">
          {pages.map(({ key, label, testId, onTap, content }) => (
            <button
              key={key}
              type="button"
              className={styles.page}
              aria-label={label}
              disabled={!onTap}
              data-testid={testId}
              onClick={onTap}
            >
              {content}
            </button>
          ))}
        </div>
        {count > 1 && (
          <Text verbatim className={styles.counter} data-testid="media-count">
            {`${page + 1}/${count}`}
          </Text>
        )}
        {page > 0 && (
          <TipButton label="Previous" className={styles.arrow} data-step={-1} onClick={() => turn(-1)}>
            <Icon name="chevronLeft" />
          </TipButton>
        )}
        {page < count - 1 && (
          <TipButton label="Next" className={styles.arrow} data-step={1} onClick={() => turn(1)}>
            <Icon name="chevronRight" />
          </TipButton>
        )}
      </div>
      {count > 1 && (
        <div className={styles.dots} aria-hidden="true">
          {pages.map(({ key }, at) => (
            <span key={key} data-shown={at === page} />
          ))}
        </div>
      )}
    </div>
  );
}
