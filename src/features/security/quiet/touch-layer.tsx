import { useEffect } from "react";
import { useAppState } from "#ui/app-scope.tsx";

/** The window is divided into so many cells. */
const columns = 4;
const rows = 7;

/** Anything longer, in milliseconds, or wider, in pixels, is no tap. */
const longestTap = 350;
const widestTap = 18;

/** So far down from the top reaches the pill that ends a recording. */
const pillZone = 96;

/** Hears every tap in the window, also on what is covered or disabled, and takes none away from its target. */
export function DuressTouchLayer() {
  const app = useAppState();
  useEffect(() => {
    let down: PointerEvent | undefined;

    function follow(event: PointerEvent): void {
      // A mouse button that was let go outside the window is never heard of again.
      if (event.button === 0 && (!down || down.pointerId === event.pointerId)) down = event;
    }

    function end(up: PointerEvent): void {
      const began = down;
      if (began?.pointerId !== up.pointerId) return;
      down = undefined;
      if (up.type === "pointercancel" || !isTap(began, up) || isOnPinPad(up)) return;
      if (app.quiet.duressRecording && up.clientY < pillZone) return;
      const column = cellOf(up.clientX, innerWidth, columns);
      const row = cellOf(up.clientY, innerHeight, rows);
      const touch = app.program.awake().then(({ quiet }) => quiet.duressTouch(column, row));
      app.aside("tap_fail", touch);
    }

    const watching = new AbortController();
    const how = { capture: true, passive: true, signal: watching.signal };
    window.addEventListener("pointerdown", follow, how);
    window.addEventListener("pointerup", end, how);
    window.addEventListener("pointercancel", end, how);
    return () => watching.abort();
  }, [app]);
  return null;
}

function isTap(down: PointerEvent, up: PointerEvent): boolean {
  const moved = Math.hypot(up.clientX - down.clientX, up.clientY - down.clientY);
  return up.timeStamp - down.timeStamp <= longestTap && moved <= widestTap && innerWidth * innerHeight > 0;
}

/** Whether a press was on the PIN pad, by its place and not by the event's target: a pad that is disabled is no target. */
function isOnPinPad({ clientX: x, clientY: y }: PointerEvent): boolean {
  return [...document.querySelectorAll("[data-pin-pad]")].some((pad) => {
    const { bottom, left, right, top } = pad.getBoundingClientRect();
    return x >= left && x < right && y >= top && y < bottom;
  });
}

function cellOf(at: number, length: number, cells: number): number {
  return Math.min(Math.max(Math.floor((at / length) * cells), 0), cells - 1);
}
