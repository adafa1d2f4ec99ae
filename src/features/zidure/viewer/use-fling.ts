import { type PointerEvent, useRef } from "react";
import { isFling, type Moment } from "./fling.ts";

/** Calls back when a single finger, or the mouse, flings an element downwards, faster than so many pixels a second. */
export function useFling(onFling: () => void, fastEnough?: number) {
  const path = useRef<Moment[]>([]);

  function follow({ buttons, clientX: x, clientY: y, isPrimary, timeStamp: at, type }: PointerEvent): void {
    if (type === "pointermove" && buttons === 0) return;
    // A second finger makes it a pinch.
    if (type === "pointerdown" || !isPrimary) path.current = [];
    if (isPrimary) path.current.push({ x, y, at });
    if (type === "pointerup" && isFling(path.current, fastEnough)) onFling();
  }

  return { onPointerDownCapture: follow, onPointerMoveCapture: follow, onPointerUpCapture: follow };
}
