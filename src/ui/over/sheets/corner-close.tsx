import { createContext, type ReactNode, useCallback, useContext, useLayoutEffect, useState } from "react";
import { Icon } from "../../elements/icons/icon.tsx";
import { TipButton } from "../notices/tip-button.tsx";
import { usePlace } from "../place-scope.tsx";
import styles from "./corner-close.module.css";

type Close = () => void;

/** Takes the close button out of the content, and into the corner of the frame. */
const CornerContext = createContext<((close: Close | undefined) => void) | undefined>(undefined);

/**
 * Closes the sheet, the dialog or the page on which it stands, or does what it is told. In a frame it is drawn in the
 * frame's corner, and only keeps the place free where it was put.
 */
export function SheetCloseButton({ close }: { close?: Close | undefined }) {
  const claimCorner = useContext(CornerContext);
  useLayoutEffect(() => claimCorner?.(close), [claimCorner, close]);
  return claimCorner ? (
    <span className={styles.placeholder} data-testid="close-placeholder" />
  ) : (
    <CloseCircle close={close} />
  );
}

interface CornerCloseFrameProps {
  /** Also when nothing in it asks for a close button. */
  always?: boolean;
  children: ReactNode;
}

/** Around the surface of a sheet or a dialog, whose close button sits on its corner. */
export function CornerCloseFrame({ always = false, children }: CornerCloseFrameProps) {
  const [claim, setClaim] = useState<{ close: Close | undefined }>();
  const claimCorner = useCallback((close: Close | undefined) => setClaim({ close }), []);
  return (
    <div className={styles.frame}>
      <CornerContext value={claimCorner}>{children}</CornerContext>
      {(always || claim) && (
        <div className={styles.corner} data-testid="corner-close">
          <CloseCircle close={claim?.close} />
        </div>
      )}
    </div>
  );
}

function CloseCircle({ close }: { close: Close | undefined }) {
  const { leave } = usePlace();
  return (
    <TipButton className={styles.circle} label="Close" onClick={() => (close ?? leave)?.()}>
      <Icon name="close" />
    </TipButton>
  );
}
