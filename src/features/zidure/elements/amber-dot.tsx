import type { ReactNode } from "react";
import styles from "./amber-dot.module.css";

/** An icon with the mark of something new on its corner. */
export function V4AmberDot({ on, testId = "v4-notif-dot" }: { on: ReactNode; testId?: string }) {
  return (
    <span className={styles.marked}>
      {on}
      <span className={styles.dot} data-testid={testId} />
    </span>
  );
}
