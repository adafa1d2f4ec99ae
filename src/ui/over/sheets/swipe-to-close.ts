import { type TouchEvent, useRef } from "react";

/** How far a finger pulls a sheet down before it lets go. */
const threshold = 56;

/**
 * Lets a finger pull a sheet down and away, once what it scrolls stands at its top. Spread what this gives over the
 * element that is to follow the finger.
 */
export function useSwipeToClose(close: (() => void) | undefined) {
  const touch = useRef({ x: 0, y: 0, pull: 0, sideways: undefined as boolean | undefined });

  function start({ touches }: TouchEvent): void {
    const finger = touches[0];
    if (finger) touch.current = { x: finger.clientX, y: finger.clientY, pull: 0, sideways: undefined };
  }

  function move({ touches, target, currentTarget }: TouchEvent<HTMLElement>): void {
    const finger = touches[0];
    if (!close || !finger || touches.length > 1) return;
    const at = touch.current;
    const right = finger.clientX - at.x;
    const down = finger.clientY - at.y;
    at.sideways ??= Math.abs(right) > Math.abs(down);
    if (at.sideways) return;
    at.x = finger.clientX;
    at.y = finger.clientY;
    const pulls = down < 0 || isAtTop(target as Element, currentTarget);
    at.pull = pulls ? Math.max(0, at.pull + down) : 0;
    currentTarget.style.translate = `0 ${at.pull}px`;
    if (at.pull >= threshold) close();
  }

  function end({ currentTarget }: TouchEvent<HTMLElement>): void {
    if (touch.current.pull < threshold) currentTarget.style.translate = "";
  }

  return { onTouchStart: start, onTouchMove: move, onTouchEnd: end, onTouchCancel: end };
}

function isAtTop(from: Element, sheet: Element): boolean {
  for (let element: Element | null = from; element; element = element.parentElement) {
    if (element.scrollTop > 0) return false;
    if (element === sheet) break;
  }
  return true;
}
