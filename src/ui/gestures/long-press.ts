import { type MouseEvent, type PointerEvent, type TouchEvent, useEffect, useRef } from "react";
import type { Timer } from "#platform/clock.ts";
import { useAppState } from "../app-scope.tsx";

/** How long a finger or a pen rests until that is a long press. */
const longTouch = 500;
/** Longer with a mouse, whose right button does the same at once: a hand that trembles or is slow takes up to a second for a click. */
const longClick = 1500;
/** How many pixels a pointer may move and still count as held. */
export const slop = 8;
/** How long a tap waits for a second one. */
export const secondTapWithin = 300;

/**
 * For what can be held down, and for what has a menu: a right click or the keyboard's menu key opens that, and without a
 * menu of its own they count as a long press. With `null` they do nothing. Spread what this gives over the element.
 */
export function useLongPress(
  onLongPress: (() => void) | undefined,
  onMenu: ((asked: MouseEvent) => void) | null | undefined = onLongPress,
) {
  const { clock } = useAppState();
  const press = useRef<{ x: number; y: number; touch: boolean; timer: Timer }>(undefined);
  const held = useRef(false);

  function release(): void {
    press.current?.timer.stop();
    press.current = undefined;
  }

  function hold(): void {
    release();
    held.current = true;
    onLongPress?.();
  }

  useEffect(() => () => press.current?.timer.stop(), []);
  return {
    onPointerDown({ button, clientX: x, clientY: y, pointerType }: PointerEvent) {
      release();
      held.current = false;
      if (button !== 0 || !onLongPress) return;
      const touch = pointerType !== "mouse";
      const long = touch || onMenu === null ? longTouch : longClick;
      press.current = { x, y, touch, timer: clock.after(long, hold) };
    },
    onPointerMove({ clientX, clientY }: PointerEvent) {
      const at = press.current;
      if (at && Math.hypot(clientX - at.x, clientY - at.y) > slop) release();
    },
    onPointerUp: release,
    onPointerCancel: release,
    onPointerLeave: release,
    onKeyDown() {
      held.current = false;
    },
    // The end of a long press is no tap.
    onClickCapture(click: MouseEvent) {
      if (!held.current) return;
      held.current = false;
      click.preventDefault();
      click.stopPropagation();
    },
    // Prevents the click that follows a lifted finger, which would hit whatever the long press has opened.
    onTouchEnd(lift: TouchEvent) {
      if (held.current && lift.cancelable) lift.preventDefault();
    },
    onContextMenu(asked: MouseEvent) {
      if (onMenu === undefined) return;
      asked.preventDefault();
      // A resting finger also fires "contextmenu", before or after our own timer.
      if (press.current?.touch) hold();
      // Ignores the "contextmenu" of a touch whose press has ended, or began on another element.
      else if (
        !held.current &&
        (asked.nativeEvent as Partial<PointerEvent["nativeEvent"]>).pointerType !== "touch"
      )
        onMenu?.(asked);
    },
  };
}
