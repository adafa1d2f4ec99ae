import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
} from "react";
import { useLang } from "../language/lang-scope.tsx";
import styles from "./pinch-area.module.css";

interface Point {
  readonly x: number;
  readonly y: number;
}

/** One step of a gesture: scale by `factor` around a point, which is measured from the area's centre, then move. */
export interface Pinch {
  readonly factor: number;
  readonly around: Point;
  readonly by: Point;
}

const zero = { x: 0, y: 0 };
const still: Pinch = { factor: 1, around: zero, by: zero };
const keys = new Map<string, Partial<Pinch>>([
  ["+", { factor: 1.25 }],
  ["=", { factor: 1.25 }],
  ["-", { factor: 0.8 }],
  ["ArrowLeft", { by: { x: -16, y: 0 } }],
  ["ArrowRight", { by: { x: 16, y: 0 } }],
  ["ArrowUp", { by: { x: 0, y: -16 } }],
  ["ArrowDown", { by: { x: 0, y: 16 } }],
]);

interface PinchAreaProps {
  /** Tells a screen reader what it shows, and what the keys do. */
  label: string;
  className: string | undefined;
  testId: string;
  onPinch: (step: Pinch) => void;
  children: ReactNode;
}

/** Turns dragging, two fingers, the wheel, the arrow keys, + and - into steps of one kind. */
export function PinchArea({ label, className, testId, onPinch, children }: PinchAreaProps) {
  const area = useRef<HTMLDivElement>(null);
  const pointers = useRef(new Map<number, Point>());

  function pointOf({ clientX, clientY }: { clientX: number; clientY: number }): Point {
    const { left = 0, top = 0, width = 0, height = 0 } = area.current?.getBoundingClientRect() ?? {};
    return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
  }

  function press(down: PointerEvent): void {
    if (down.button !== 0) return;
    pointers.current.set(down.pointerId, pointOf(down));
    down.currentTarget.setPointerCapture(down.pointerId);
  }

  function drag(move: PointerEvent): void {
    const from = pointers.current.get(move.pointerId);
    const to = pointOf(move);
    if (!from) return;
    pointers.current.set(move.pointerId, to);
    const other = [...pointers.current].find(([id]) => id !== move.pointerId)?.[1];
    const by = { x: to.x - from.x, y: to.y - from.y };
    if (!other) onPinch({ ...still, by });
    else
      onPinch({
        factor: distance(to, other) / distance(from, other),
        around: { x: (from.x + other.x) / 2, y: (from.y + other.y) / 2 },
        by: { x: by.x / 2, y: by.y / 2 },
      });
  }

  function key(pressed: KeyboardEvent): void {
    const step = keys.get(pressed.key);
    if (!step || pressed.ctrlKey || pressed.metaKey || pressed.altKey) return;
    pressed.preventDefault();
    onPinch({ ...still, ...step });
  }

  const wheel = useEffectEvent((turn: WheelEvent) => {
    turn.preventDefault();
    // A pinch on a touchpad comes as very small turns of the wheel with Control held.
    const delta = turn.ctrlKey ? Math.min(Math.max(turn.deltaY * 5, -100), 100) : turn.deltaY;
    onPinch({ ...still, factor: 0.998 ** delta, around: pointOf(turn) });
  });

  useEffect(() => {
    const over = new AbortController();
    // React's own listener for the wheel is passive, and couldn't keep the browser from zooming the whole page.
    area.current?.addEventListener("wheel", (turn) => wheel(turn), { passive: false, signal: over.signal });
    return () => over.abort();
  }, []);

  return (
    <div
      ref={area}
      className={`${styles.area} ${className}`}
      role="application"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes keys, which is what this role is for
      tabIndex={0}
      aria-label={useLang().tx(label)}
      data-testid={testId}
      onPointerDown={press}
      onPointerMove={drag}
      onLostPointerCapture={({ pointerId }) => pointers.current.delete(pointerId)}
      onKeyDown={key}
    >
      {children}
    </div>
  );
}

function distance(a: Point, b: Point): number {
  return Math.max(1, Math.hypot(a.x - b.x, a.y - b.y));
}
