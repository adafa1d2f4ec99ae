import styles from "./page-bars.module.css";
import { pageLasts } from "./page-timer.ts";

interface PageBarsProps {
  items: readonly { readonly id: string }[];
  index: number;
  /** Changes when the time of the shown page begins anew. */
  run: number;
  /** Its time doesn't stand. */
  runs: boolean;
  /** How much of it is over, for what has a length of its own. */
  done?: number | undefined;
}

/** A bar for each of an author's Flashes. That of the shown one fills. */
export function PageBars({ done, index, items, run, runs }: PageBarsProps) {
  return (
    <div className={styles.bars} aria-hidden data-many={items.length > 30}>
      {items.map(({ id }, at) => (
        <span key={id} className={styles.bar} data-testid="story-bar" data-past={at < index}>
          {at === index &&
            (done === undefined ? (
              <span
                key={run}
                className={styles.counting}
                style={{
                  animationDuration: `${pageLasts}ms`,
                  animationPlayState: runs ? "running" : "paused",
                }}
              />
            ) : (
              <span style={{ width: `${100 * done}%` }} />
            ))}
        </span>
      ))}
    </div>
  );
}
