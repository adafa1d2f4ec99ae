import { type ReactNode, useLayoutEffect, useRef } from "react";
import { useLang } from "../../language/lang-scope.tsx";
import { useWideWindow } from "../../two-pane.tsx";
import { PlaceScope } from "../place-scope.tsx";
import { floatAt } from "../popups/float.ts";
import type { Press } from "../popups/last-press.tsx";
import { pressInMenu } from "../popups/popup-menu.tsx";
import { Barrier, PopupSurface } from "../popups/popup-surface.tsx";
import { CornerCloseFrame } from "./corner-close.tsx";
import styles from "./sheet-frames.module.css";
import { useSwipeToClose } from "./swipe-to-close.ts";

export interface SheetFrameProps {
  /** In the colours of the menus. */
  menu: boolean;
  /** Where it lies in a wide window, in place of the middle. */
  at: Press | undefined;
  /** Covers the sheet from which it was opened. */
  nested: boolean;
  name: string | undefined;
  /** What a tap beside it does, or a pull downwards. */
  dismiss: (() => void) | undefined;
  /** Has a close button on its corner, whatever is in it. */
  cornerClose: boolean;
  children: ReactNode;
}

/**
 * In a narrow window it comes up from the lower edge, and can be pulled back there. In a wide one it stands in the middle,
 * or as a menu where that was asked for. What is in it stays as it is when the width changes.
 */
export function SheetFrame({ menu, at, nested, name, dismiss, cornerClose, children }: SheetFrameProps) {
  const lang = useLang();
  const wide = useWideWindow();
  const anchor = wide ? at : undefined;
  const frame = useRef<HTMLDivElement>(null);
  const swipe = useSwipeToClose(wide ? undefined : dismiss);
  useLayoutEffect(
    () => (anchor && frame.current ? floatAt(anchor, frame.current, "bottom-start") : undefined),
    [anchor],
  );
  const look = anchor ? "atPress" : wide ? "desktop" : "floating";
  return (
    <>
      <Barrier close={dismiss} clear={anchor !== undefined || (wide && nested)} />
      <div
        ref={frame}
        className={styles[look]}
        data-nested={nested}
        data-at-press={anchor && true}
        {...swipe}
      >
        <CornerCloseFrame always={cornerClose}>
          <PopupSurface
            menu={menu}
            aria-label={name && lang.tx(name)}
            className={styles.sheet}
            onKeyDown={anchor && ((event) => pressInMenu(event, dismiss))}
            data-testid={wide ? "desktop-sheet" : "floating-sheet"}
          >
            <PlaceScope inSheet={at === undefined}>{children}</PlaceScope>
          </PopupSurface>
        </CornerCloseFrame>
      </div>
    </>
  );
}
