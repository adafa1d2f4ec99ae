import { type PointerEvent, type ReactNode, useRef } from "react";
import type { LayerName } from "#core/layer-order.ts";
import { useApp } from "../../app-scope.tsx";
import { attempt } from "../../attempt.ts";
import { Icon, type IconName } from "../../elements/icons/icon.tsx";
import { noClickYet } from "../../gestures/no-click-yet.tsx";
import type { Words } from "../../language/lang.ts";
import { Text, worded } from "../../text/text.tsx";
import { surfaceColour } from "../../theme/surface-skin.ts";
import { PopupScope, useTheme } from "../../theme/themed.tsx";
import { ChromePanel } from "../chrome-surfaces.tsx";
import { usePlace } from "../place-scope.tsx";
import styles from "./snack-place.module.css";
import { type Snack, type SnackKind, snackMotion } from "./snacks.ts";

const icons: Record<SnackKind, IconName> = { success: "checkCircle", error: "error", info: "info" };

/** Where notices come and go, above the pages of a layer. */
export function SnackPlace({ layer }: { layer: LayerName }) {
  const here = usePlace();
  const { snacks } = here.app;
  const { shown, leaving } = useApp(({ snacks: { shown, leaving } }) => ({ shown, leaving }));
  const from = useRef(0);
  /** The notice whose action was taken, which can be done once. */
  const acted = useRef<Snack>(undefined);
  if (shown?.layer !== layer) return <div className={styles.place} aria-live="polite" />;

  const { id, message, kind, action } = shown;
  /** A swipe upwards takes it away, and so does a tap where there is nothing else to tap. */
  function release({ clientY }: PointerEvent): void {
    const moved = clientY - from.current;
    if (shown && (moved < -8 || (!action && moved < 8))) snacks.dismiss(shown);
  }
  return (
    <div className={styles.place} aria-live="polite">
      <div
        key={id}
        ref={noClickYet}
        className={styles.notice}
        style={{ animationDuration: `${snackMotion}ms` }}
        data-leaving={leaving}
        data-testid="notice-panel"
        role={kind === "error" ? "alert" : undefined}
        onPointerDown={({ clientY }) => {
          from.current = clientY;
        }}
        onPointerUp={release}
      >
        <NoticePanel kind={kind} message={message}>
          {action && (
            <button
              type="button"
              onClick={() => {
                // The notice may be leaving: a hand that rises a little as it lets go has swiped it away.
                if (acted.current === shown) return;
                acted.current = shown;
                snacks.dismiss(shown);
                attempt(here, action.run);
              }}
            >
              <Text>{action.label}</Text>
            </button>
          )}
        </NoticePanel>
      </div>
    </div>
  );
}

interface NoticePanelProps {
  kind: SnackKind;
  message: Words;
  /** What stands after the message. */
  children?: ReactNode;
}

/** A notice in the colours of its kind. */
export function NoticePanel({ kind, message, children }: NoticePanelProps) {
  const fill = surfaceColour(useTheme().tokens.palette.surfaceSkin, `${kind}Fill`);
  return (
    <PopupScope>
      <div className={styles.panel} data-kind={kind} data-painted={fill !== undefined}>
        <ChromePanel fill={fill}>
          <Icon name={icons[kind]} size={20} />
          <Text {...worded(message)} className={styles.message} />
          {children}
        </ChromePanel>
      </div>
    </PopupScope>
  );
}
