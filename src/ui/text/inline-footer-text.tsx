import type { ReactNode } from "react";
import styles from "./inline-footer-text.module.css";

/** A message with its footer at the end of the last line, or below it where that line is full. */
export function InlineFooterText({ footer, children }: { footer: ReactNode; children?: ReactNode }) {
  return (
    <div className={styles.text}>
      {children}
      <span className={styles.footer}>{footer}</span>
    </div>
  );
}
