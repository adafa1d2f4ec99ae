import type { ReactNode } from "react";
import { type Colour, css } from "../theme/colour.ts";
import styles from "./panels.module.css";

/** A part of a panel that isn't a row. */
export function PanelSection({ padding, children }: { padding?: string; children: ReactNode }) {
  return (
    <div className={styles.section} style={{ padding }}>
      {children}
    </div>
  );
}

/** The ground of a group of rows. It reaches a little beyond them, so that they stay in line with the page. */
export function ListPanel({ color, children }: { color?: Colour | undefined; children: ReactNode }) {
  return (
    <div className={styles.panel} style={{ background: color === undefined ? undefined : css(color) }}>
      {children}
    </div>
  );
}
