import type { ReactNode } from "react";
import { useLang } from "../../language/lang-scope.tsx";
import { PlaceScope } from "../place-scope.tsx";
import { Barrier, PopupSurface } from "../popups/popup-surface.tsx";
import { CornerCloseFrame } from "./corner-close.tsx";
import styles from "./sheet-frames.module.css";
import { useSwipeToClose } from "./swipe-to-close.ts";

export interface SheetFrameProps {
  /** In the colours of the menus. */
  menu: boolean;
  name: string | undefined;
  /** What a tap beside it does, or a pull downwards. */
  dismiss: (() => void) | undefined;
  /** Has a close button on its corner, whatever is in it. */
  cornerClose: boolean;
  children: ReactNode;
}

/** Comes up from the lower edge, and can be pulled back there. */
export function FloatingSheet({ menu, name, dismiss, cornerClose, children }: SheetFrameProps) {
  const swipe = useSwipeToClose(dismiss);
  const lang = useLang();
  return (
    <>
      <Barrier close={dismiss} />
      <div className={styles.floating} {...swipe}>
        <CornerCloseFrame always={cornerClose}>
          <PopupSurface
            menu={menu}
            aria-label={name && lang.tx(name)}
            className={styles.sheet}
            data-testid="floating-sheet"
          >
            {children}
          </PopupSurface>
        </CornerCloseFrame>
      </div>
    </>
  );
}

/** Stands in the middle of a wide window. One that is opened from another covers it. */
export function DesktopSheetFrame({
  nested,
  menu,
  name,
  dismiss,
  cornerClose,
  children,
}: SheetFrameProps & { nested: boolean }) {
  const lang = useLang();
  return (
    <>
      <Barrier close={dismiss} clear={nested} />
      <div className={styles.desktop} data-nested={nested}>
        <CornerCloseFrame always={cornerClose}>
          <PopupSurface menu={menu} aria-label={name && lang.tx(name)} data-testid="desktop-sheet">
            <PlaceScope sheets="nested">{children}</PlaceScope>
          </PopupSurface>
        </CornerCloseFrame>
      </div>
    </>
  );
}
