import { type ReactNode, useState } from "react";
import styles from "./animated-in.module.css";

interface AnimatedInProps {
  /** It only comes back into sight. What counts is how this is at first. */
  seenBefore?: boolean;
  children: ReactNode;
}

/** Rises into its place. The outer box doesn't move, so that it can be measured meanwhile. */
export function AnimatedIn({ seenBefore = false, children }: AnimatedInProps) {
  const [enters] = useState(!seenBefore);
  return (
    <div className={styles.place}>
      <div className={enters ? styles.enters : undefined}>{children}</div>
    </div>
  );
}
