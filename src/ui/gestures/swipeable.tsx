import { type PointerEvent, type ReactNode, useRef, useState } from "react";
import { slop } from "./long-press.ts";
import styles from "./swipeable.module.css";

export interface Swipe {
  /** What comes into sight behind the row, as large as the row is. */
  hint: ReactNode;
  onSwipe: () => void;
}

interface SwipeableProps {
  toRight?: Swipe | undefined;
  toLeft?: Swipe | undefined;
  /** How much of its width the row has to be pulled. */
  threshold?: number;
  testId?: string;
  children: ReactNode;
}

/** A row that can be pulled aside. It always springs back: what a swipe does is up to whoever is told of it. */
export function Swipeable({ toRight, toLeft, threshold = 0.4, testId, children }: SwipeableProps) {
  const from = useRef<{ x: number; y: number; pulls: boolean }>(undefined);
  const pulled = useRef(false);
  // Its way is remembered until the row is back, so that the hint stays as long as it can be seen.
  const [{ by, way }, setPull] = useState<{ by: number; way?: "left" | "right" }>({ by: 0 });

  function begin({ button, clientX: x, clientY: y, pointerType, target }: PointerEvent): void {
    // A mouse that is drawn over a text means the text.
    const marks = pointerType === "mouse" && getComputedStyle(target as Element).userSelect === "text";
    from.current = button === 0 && !marks ? { x, y, pulls: false } : undefined;
    pulled.current = false;
  }

  function move({ buttons, clientX, clientY, currentTarget, pointerId }: PointerEvent): void {
    const start = from.current;
    if (!start || buttons === 0) return;
    const right = clientX - start.x;
    const allowed = right > 0 ? toRight : toLeft;
    if (!start.pulls) {
      if (Math.abs(clientY - start.y) > Math.max(slop, Math.abs(right))) from.current = undefined;
      if (!from.current || !allowed || Math.abs(right) <= slop) return;
      start.pulls = pulled.current = true;
      currentTarget.setPointerCapture(pointerId);
    }
    setPull(allowed ? { by: right, way: right > 0 ? "right" : "left" } : { by: 0 });
  }

  function end({ clientX, currentTarget, type }: PointerEvent): void {
    const start = from.current;
    from.current = undefined;
    if (!start?.pulls) return;
    setPull((last) => ({ ...last, by: 0 }));
    const right = clientX - start.x;
    if (type !== "pointerup" || Math.abs(right) < threshold * currentTarget.clientWidth) return;
    (right > 0 ? toRight : toLeft)?.onSwipe();
  }

  return (
    <div
      className={styles.track}
      data-testid={testId}
      data-way={way}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      // The end of a swipe is no tap.
      onClickCapture={(click) => pulled.current && click.detail > 0 && click.stopPropagation()}
    >
      {way && (
        <div className={styles.hint} style={{ width: Math.abs(by) }} aria-hidden="true" data-held={by !== 0}>
          <div>{(way === "right" ? toRight : toLeft)?.hint}</div>
        </div>
      )}
      <div
        className={styles.row}
        style={way && { translate: by }}
        data-held={by !== 0}
        onTransitionEnd={({ target, currentTarget }) =>
          target === currentTarget && by === 0 && setPull({ by })
        }
      >
        {children}
      </div>
    </div>
  );
}
