import type { ReactNode } from "react";
import { type Colour, css } from "../theme/colour.ts";
import styles from "./chrome-surfaces.module.css";
import { PopupSurface } from "./popups/popup-surface.tsx";
import { CornerCloseFrame } from "./sheets/corner-close.tsx";

/** The surface of every dialog, kept clear of the edges of the window. */
export function ChromeDialog({ children }: { children: ReactNode }) {
  return (
    <div className={styles.place}>
      <CornerCloseFrame>
        <PopupSurface className={styles.dialog} data-testid="chrome-dialog">
          {children}
        </PopupSurface>
      </CornerCloseFrame>
    </div>
  );
}

/** One row on the ground of the popups, or on a fill of its own. */
export function ChromePanel({ fill, children }: { fill?: Colour | undefined; children: ReactNode }) {
  return (
    <div className={styles.panel} style={{ background: fill === undefined ? undefined : css(fill) }}>
      {children}
    </div>
  );
}
