import type { ReactNode } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { MediaViewerHeader } from "./viewer-header.tsx";
import styles from "./viewer-page.module.css";

interface ViewerPageProps {
  /** What a screen reader calls the page. */
  label: string;
  /** Without one, there is only the button that closes the page. */
  header?: ReactNode;
  /** What the sender wrote with it. */
  caption?: string | undefined;
  footer?: ReactNode;
  children: ReactNode;
}

/** The black page on which one picture or video is shown. */
export function ViewerPage({ label, header, caption, footer, children }: ViewerPageProps) {
  return (
    <div className={styles.page} role="dialog" aria-label={useLang().tx(label)}>
      {header ?? <MediaViewerHeader />}
      <div className={styles.stage}>{children}</div>
      {caption?.trim() && (
        <Text as="p" verbatim dir="auto" tabIndex={0} className={styles.caption}>
          {caption}
        </Text>
      )}
      {footer && <div className={styles.footer}>{footer}</div>}
    </div>
  );
}

/** On a black page, in the place of a picture or a video that can't be shown. */
export function Broken() {
  return (
    <span className={styles.broken}>
      <Icon name="brokenImage" size={48} label={useLang().tx("Could not open this item.")} />
    </span>
  );
}
