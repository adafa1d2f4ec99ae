import type { ReactNode } from "react";
import styles from "./author-ring.module.css";

/** The ring around an author's picture, in colour while there is something that the user hasn't seen. */
export function AuthorRing({ children, isNew }: { children: ReactNode; isNew: boolean }) {
  return (
    <span className={styles.ring} data-ring={isNew ? "unseen" : "seen"} data-testid="author-ring">
      {children}
    </span>
  );
}
