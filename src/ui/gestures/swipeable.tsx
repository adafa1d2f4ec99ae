import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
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
  const drag = useRef<{ x: number; y: number; pointerId: number; over: AbortController }>(undefined);
  const pulled = useRef(false);
  // The direction is kept until the row has sprung back, so that the hint stays as long as it can be seen.
  const [{ by, way }, setPull] = useState<{ by: number; way?: "left" | "right" }>({ by: 0 });

  function begin(down: PointerEvent): void {
    const { button, clientX: x, clientY: y, currentTarget, pointerId, pointerType, target } = down;
    // A second finger cancels the swipe.
    const second = drag.current !== undefined && drag.current.pointerId !== pointerId;
    release();
    pulled.current = false;
    // Dragging the mouse over selectable text selects it, and is no swipe.
    const marks = pointerType === "mouse" && getComputedStyle(target as Element).userSelect === "text";
    if (button !== 0 || marks || second) return;
    const over = new AbortController();
    drag.current = { x, y, pointerId, over };
    // Listens on the window: the row misses the release when it has moved in its list, or a sheet has covered it.
    for (const type of ["pointerup", "pointercancel"] as const)
      window.addEventListener(type, (up) => end(up, currentTarget), { capture: true, signal: over.signal });
  }

  function move({ buttons, clientX, clientY, currentTarget, pointerId }: PointerEvent): void {
    const start = drag.current;
    if (start?.pointerId !== pointerId) return;
    const right = clientX - start.x;
    const allowed = right > 0 ? toRight : toLeft;
    const scrolls = !pulled.current && Math.abs(clientY - start.y) > Math.max(slop, Math.abs(right));
    // After a long press has opened a sheet, the finger's events still come to this row, which is inert by then.
    if (buttons === 0 || scrolls || currentTarget.closest("[inert]")) {
      release();
      return;
    }
    if (!pulled.current) {
      if (!allowed || Math.abs(right) <= slop) return;
      pulled.current = true;
      currentTarget.setPointerCapture(pointerId);
    }
    setPull(allowed ? { by: right, way: right > 0 ? "right" : "left" } : { by: 0 });
  }

  function end({ clientX, pointerId, type }: PointerEvent["nativeEvent"], track: Element): void {
    const start = drag.current;
    if (start?.pointerId !== pointerId) return;
    release();
    const right = clientX - start.x;
    const farEnough = pulled.current && Math.abs(right) >= threshold * track.clientWidth;
    if (type === "pointerup" && farEnough) (right > 0 ? toRight : toLeft)?.onSwipe();
  }

  function release(): void {
    drag.current?.over.abort();
    drag.current = undefined;
    setPull((last) => (last.by === 0 ? last : { ...last, by: 0 }));
  }

  useEffect(() => () => drag.current?.over.abort(), []);
  return (
    <div
      className={styles.track}
      data-testid={testId}
      data-way={way}
      onPointerDown={begin}
      onPointerMove={move}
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
