import { type ReactNode, useState } from "react";
import styles from "./animated-in.module.css";

interface AnimatedInProps {
  /** Appears without the animation. Only the first value counts. */
  still?: boolean;
  children: ReactNode;
}

/** Rises into its place. The outer box doesn't move, so that it can be measured meanwhile. */
export function AnimatedIn({ still = false, children }: AnimatedInProps) {
  const [enters] = useState(!still);
  return (
    <div className={styles.place}>
      <div className={enters ? styles.enters : undefined}>{children}</div>
    </div>
  );
}
