import type { ReactNode } from "react";
import styles from "./amber-dot.module.css";

interface V4AmberDotProps {
  on: ReactNode;
  /** On the corner of a round button rather than of an icon. */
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
