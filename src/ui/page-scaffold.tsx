import type { ReactNode } from "react";
import styles from "./page-scaffold.module.css";

interface PageScaffoldProps {
  /** Usually a `VelmuraAppBar`. */
  appBar?: ReactNode;
  /** Usually a `VelmuraTabBar`. */
  bottomBar?: ReactNode;
  children: ReactNode;
}

/** A page whose bars stay where they are while the rest is scrolled. */
export function PageScaffold({ appBar, bottomBar, children }: PageScaffoldProps) {
  return (
    <div className={styles.page}>
      {appBar}
      <main className={styles.body} data-scrolls>
        {children}
      </main>
      {bottomBar}
    </div>
  );
}
