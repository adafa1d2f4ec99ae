import { type MouseEvent, useEffectEvent, useLayoutEffect, useState } from "react";
import type { Timer } from "#platform/clock.ts";
import { useAppState, useSelected } from "#ui/app-scope.tsx";
import { slop, useLongPress } from "#ui/gestures/long-press.ts";
import { takeNoClickFor } from "#ui/gestures/no-click-yet.tsx";
import { useInReach } from "#ui/reach.tsx";

/** How long after the finger its click may come. */
const clickWithin = 100;

/** How long somebody goes on tapping after the last page, until they see that there is no other. */
const tapsFollowWithin = 1000;

/** Whether the user presses anything, until what comes of it is done. */
export function usePressed(): boolean {
  const { clock } = useAppState();
  const [pressed, setPressed] = useState(false);
  useLayoutEffect(() => {
    const over = new AbortController();
    const { signal } = over;
    let lifted: Timer | undefined;
    const press = () => {
      lifted?.stop();
      setPressed(true);
    };
    const lift = () => {
      lifted?.stop();
      lifted = clock.after(clickWithin, () => setPressed(false));
    };
    for (const name of ["pointerdown", "keydown"])
      window.addEventListener(name, press, { capture: true, signal });
    // Where a menu opens, nobody hears of the end.
    for (const name of ["pointerup", "pointercancel", "keyup", "contextmenu"])
      window.addEventListener(name, lift, { capture: true, signal });
    window.addEventListener("blur", lift, { signal });
    return () => {
      lifted?.stop();
      over.abort();
    };
  }, [clock]);
  return pressed;
}

/** Whether somebody looks at the page: nothing lies above it, and the window can be seen. */
export function useIsWatched(): boolean {
  const { front } = useAppState().program.platform;
  const isVisible = useSelected(
    (draw) => front.follow(draw),
    () => front.visible,
  );
  return useInReach() && isVisible;
}

/**
 * Turns and holds pages. A tap in the left third leads back and any other onwards, and a long press holds; so do Left, Right and
 * Space. Spread `gestures` over the page. While `still`, it keeps its taps.
 */
export function usePageGestures(turn: (by: 1 | -1) => void, { still = false } = {}) {
  const [held, setHeld] = useState(false);
  const { onClickCapture, ...press } = useLongPress(() => setHeld(true), null);
  const release = (end: () => void) => () => {
    end();
    setHeld(false);
  };

  function tap(click: MouseEvent<HTMLElement>): void {
    onClickCapture(click);
    const { clientX, target } = click;
    if (click.isPropagationStopped() || still || (target as Element).closest("button")) return;
    click.stopPropagation();
    const { left, width } = click.currentTarget.getBoundingClientRect();
    turn(clientX - left < width / 3 ? -1 : 1);
  }

  useKeys(useInReach(), turn, setHeld);
  const gestures = {
    ...press,
    onPointerUp: release(press.onPointerUp),
    onPointerCancel: release(press.onPointerCancel),
    onPointerLeave: release(press.onPointerLeave),
    onClickCapture: tap,
  };
  return { held, gestures };
}

/** Whoever taps on after the last page means nothing of what lies below, until they lead the pointer there. */
export function dropFurtherTaps(): void {
  const rest = takeNoClickFor(document.body, tapsFollowWithin);
  const over = new AbortController();
  let x = 0;
  let y = 0;
  const lead = ({ movementX, movementY, pointerType }: PointerEvent) => {
    if (pointerType === "touch") return;
    x += movementX;
    y += movementY;
    if (Math.hypot(x, y) > slop) rest?.cancel();
  };
  window.addEventListener("pointermove", lead, { capture: true, signal: over.signal });
  const end = () => over.abort();
  rest?.finished.then(end, end);
}

/** Left and Right turn the page, and Space holds it for as long as it is pressed. */
function useKeys(inReach: boolean, turn: (by: 1 | -1) => void, hold: (on: boolean) => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, key, metaKey, repeat, target } = event;
    if (altKey || ctrlKey || metaKey || event.shiftKey || event.defaultPrevented) return;
    if (key === "ArrowLeft") turn(-1);
    else if (key === "ArrowRight") turn(1);
    else if (key !== " " || (target as Element).closest("button, input, textarea")) return;
    else if (!repeat) hold(true);
    event.preventDefault();
  });
  const release = useEffectEvent(() => hold(false));
  // At once: a key that follows what the user sees must not be lost.
  useLayoutEffect(() => {
    if (!inReach) return;
    const over = new AbortController();
    window.addEventListener("keydown", (event) => press(event), { signal: over.signal });
    window.addEventListener("keyup", ({ key }) => key === " " && release(), {
      signal: over.signal,
    });
    // The key may be lifted over another window.
    window.addEventListener("blur", () => release(), { signal: over.signal });
    return () => over.abort();
  }, [inReach]);
}
