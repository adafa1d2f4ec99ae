import { type ReactNode, useState } from "react";
import styles from "./animated-in.module.css";

interface AnimatedInProps {
  /** Appears without the animation. Only the first value counts. */
  still?: boolean;
  /** Is there without being shown. */
  hidden?: boolean;
  children: ReactNode;
}

/** Rises into its place. The outer box doesn't move, so that it can be measured meanwhile. */
export function AnimatedIn({ still = false, hidden = false, children }: AnimatedInProps) {
  const [enters, setEnters] = useState(!still);
  // It would rise again once it is shown.
  if (hidden && enters) setEnters(false);
  return (
    <div className={styles.place} hidden={hidden}>
      <div className={enters ? styles.enters : undefined}>{children}</div>
    </div>
  );
}
