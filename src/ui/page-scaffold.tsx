import { type ReactNode, useId } from "react";
import { PageTitle } from "./app-bar.tsx";
import styles from "./page-scaffold.module.css";

interface PageScaffoldProps {
  /** Usually a `VelmuraAppBar`. */
  appBar?: ReactNode;
  /** Usually a `VelmuraTabBar`. */
  bottomBar?: ReactNode;
  /**
   * For a page that would be too wide in a large window: its bars and all else keep to one column, that of lists and forms or the
   * narrower one of the recovery words. What is scrolled within the page says `max-width` itself.
   */
  column?: "lists" | "words";
  children: ReactNode;
}

/** A page whose bars stay where they are while the rest is scrolled. */
export function PageScaffold({ appBar, bottomBar, column, children }: PageScaffoldProps) {
  const title = useId();
  return (
    <div className={styles.page} data-column={column}>
      <PageTitle value={title}>{appBar}</PageTitle>
      {/* Has the cursor when the page opens, and a screen reader then says its name. */}
      <main className={styles.body} aria-labelledby={title} data-scrolls>
        {children}
      </main>
      {bottomBar}
    </div>
  );
}
