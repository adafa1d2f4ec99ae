import type { ReactNode } from "react";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { scrollable } from "#ui/scrollable.ts";
import styles from "./full-post.module.css";

interface V4FullPostProps {
  /** Who wrote it. */
  header: ReactNode;
  /** What can be done with it. */
  footer: ReactNode;
  /** What was posted: in the middle if it is short. */
  children: ReactNode;
  testId: string;
}

/**
 * A post that fills the window. What is longer scrolls, and past its end the pages around it go on, since browsers hand
 * the rest of a movement to whatever scrolls outside.
 */
export function V4FullPost({ header, footer, children, testId }: V4FullPostProps) {
  const { leave } = usePlace();
  return (
    <div className={styles.post} data-testid={testId}>
      <div className={styles.top}>
        {leave && <BackButton data-testid="v4-full-back" onClick={() => leave()} />}
        <div className={styles.header}>{header}</div>
      </div>
      <div ref={scrollable} className={styles.middle} data-testid="v4-full-middle" data-scrolls>
        <div className={styles.content}>{children}</div>
      </div>
      <div className={styles.footer}>{footer}</div>
    </div>
  );
}
