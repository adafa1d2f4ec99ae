import {
  type MouseEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { slop } from "#ui/gestures/long-press.ts";

/** A drag turns the page when it covers this part of its width, or is flung at so many pixels a millisecond. */
const farEnough = 0.25;
const fastEnough = 0.5;
/** Two fingers on a touchpad turn it after so many pixels. A pause of so many milliseconds ends their swipe. */
const wheelFarEnough = 80;
const wheelPause = 150;

/**
 * Turns pages by a finger, the mouse or a touchpad. `pulled` is how far they follow the pointer, while they do. A step of 0 lets them glide
 * back.
 */
export function useSwipe(
  stage: RefObject<HTMLElement | null>,
  enabled: boolean,
  turn: (step: number) => void,
) {
  const [pulled, setPulled] = useState<number>();
  const start = useRef<{ x: number; y: number; at: number }>(undefined);
  const swiped = useRef(false);
  const wheeled = useRef({ far: 0, at: 0, turned: false });

  function end(): void {
    start.current = undefined;
    setPulled(undefined);
  }

  const wheel = useEffectEvent((event: WheelEvent) => {
    const { ctrlKey, deltaX, deltaY, timeStamp } = event;
    if (ctrlKey || Math.abs(deltaX) <= Math.abs(deltaY)) return;
    // The browser would take it for the way back.
    event.preventDefault();
    if (timeStamp - wheeled.current.at > wheelPause) wheeled.current = { far: 0, at: 0, turned: false };
    const swipe = Object.assign(wheeled.current, { far: wheeled.current.far + deltaX, at: timeStamp });
    if (!enabled || swipe.turned || Math.abs(swipe.far) < wheelFarEnough) return;
    swipe.turned = true;
    turn(Math.sign(swipe.far));
  });

  useEffect(() => {
    const over = new AbortController();
    stage.current?.addEventListener("wheel", (event) => wheel(event), {
      passive: false,
      signal: over.signal,
    });
    return () => over.abort();
  }, [stage]);

  const gestures = {
    onPointerDownCapture({ isPrimary }: PointerEvent) {
      swiped.current = false;
      // A second finger makes it a pinch.
      if (!isPrimary) end();
    },
    onPointerDown({ button, clientX, clientY, isPrimary, timeStamp }: PointerEvent) {
      start.current =
        enabled && isPrimary && button === 0 ? { x: clientX, y: clientY, at: timeStamp } : undefined;
    },
    onPointerMove({ buttons, clientX, clientY, currentTarget, pointerId }: PointerEvent) {
      if (!start.current) return;
      if (buttons === 0) return end();
      const across = clientX - start.current.x;
      const down = clientY - start.current.y;
      if (!swiped.current && Math.abs(across) <= Math.max(slop, Math.abs(down))) return;
      swiped.current = true;
      currentTarget.setPointerCapture(pointerId);
      setPulled(across);
    },
    onPointerUp({ clientX, currentTarget, timeStamp }: PointerEvent) {
      if (start.current && swiped.current) {
        const across = clientX - start.current.x;
        const enough = Math.min(
          currentTarget.clientWidth * farEnough,
          (timeStamp - start.current.at) * fastEnough,
        );
        turn(Math.abs(across) > enough ? -Math.sign(across) : 0);
      }
      end();
    },
    onPointerCancel: end,
    onClickCapture(click: MouseEvent) {
      // A click that the keyboard makes has no count.
      if (swiped.current && click.detail > 0) click.stopPropagation();
    },
  };
  return { pulled, gestures };
}
