import type { ReactNode } from "react";
import styles from "./amber-dot.module.css";

interface V4AmberDotProps {
  on: ReactNode;
  /** Larger, and at the other end. */
  large?: boolean;
  testId?: string;
}

/** Something with the mark of what is new on its corner. */
export function V4AmberDot({ on, large = false, testId = "v4-notif-dot" }: V4AmberDotProps) {
  return (
    <span className={styles.marked}>
      {on}
      <span className={styles.dot} data-large={large} data-testid={testId} />
    </span>
  );
}
