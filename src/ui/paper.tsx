import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import styles from "./paper.module.css";

/** What a printer gets while this is there, in place of all that the window shows. Only a printer draws it. */
export function Paper({ children }: { children: ReactNode }) {
  return createPortal(<div className={styles.paper}>{children}</div>, document.body);
}
