import type { ReactNode } from "react";
import { Fitted } from "#ui/text/fitted.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4FullPost } from "../elements/posts/full-post.tsx";
import { V4SeenWatch } from "../elements/posts/seen-watch.tsx";
import { cardTap } from "./card-tap.ts";
import styles from "./post-frame.module.css";

/** How a post is shown, whether it is public or of a community. */
export interface PostShown {
  /** Notes it as seen once it has been in sight for a while. */
  watchSeen?: boolean | undefined;
  /** Fills the window, as in the pager of posts. */
  full?: boolean | undefined;
  /** For lists in which the arrows lead from post to post. */
  tabIndex?: number | undefined;
}

interface PostFrameProps extends PostShown {
  /** What the post is in. */
  scope: string;
  id: string;
  testId: string;
  /** Who wrote it. Without this, what is in the frame brings its own. */
  header?: ReactNode;
  title?: string | undefined;
  /** What was posted. */
  children: ReactNode;
  /** What can be done with it: a `PostActionRow`. */
  actions?: ReactNode;
  /** The post was removed. Only its header is shown. */
  removed?: boolean;
  /** What a tap on it does in a list. */
  onOpen?: (() => void) | undefined;
}

/** What stands around the words of a post, public or of a community. */
export function PostFrame({
  watchSeen = false,
  full = false,
  tabIndex,
  scope,
  id,
  testId,
  header,
  title,
  children,
  actions,
  removed = false,
  onOpen,
}: PostFrameProps) {
  const footer = !removed && actions;
  const body = removed ? (
    <Text as="p" className={styles.removed}>
      Removed
    </Text>
  ) : (
    <div className={styles.body}>
      {title && (
        <Text verbatim as="h3" className={styles.title}>
          {title}
        </Text>
      )}
      {children}
    </div>
  );
  const drawn = full ? (
    <V4FullPost header={header} footer={footer} testId={testId}>
      {body}
    </V4FullPost>
  ) : (
    // biome-ignore lint/a11y/useKeyWithClickEvents: its "Reply" does the same for the keyboard
    <article
      className={header ? styles.post : undefined}
      data-opens={onOpen !== undefined}
      data-testid={testId}
      tabIndex={tabIndex}
      onClick={cardTap(onOpen)}
    >
      {header}
      {body}
      {footer}
    </article>
  );
  if (!watchSeen) return drawn;
  return (
    <V4SeenWatch scope={scope} id={id}>
      {drawn}
    </V4SeenWatch>
  );
}

/** One row in any window. It becomes smaller where there is no room for all of its numbers. */
export function PostActionRow({ children }: { children: ReactNode }) {
  return (
    <div className={styles.actions}>
      <Fitted from="start">
        <span className={styles.row}>{children}</span>
      </Fitted>
    </div>
  );
}
