import {
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { Timer } from "#platform/clock.ts";
import { useAppState } from "#ui/app-scope.tsx";
import type { Size } from "#ui/elements/bytes-picture.tsx";
import { secondTapWithin, slop } from "#ui/gestures/long-press.ts";
import { useInReach } from "#ui/reach.tsx";
import styles from "./gallery-zoom.module.css";
import {
  clampGalleryMatrix,
  doubleTapScale,
  isZoomed,
  type Point,
  wholeView,
  type Zoom,
  zoomAround,
} from "./zoom.ts";

interface GalleryZoomProps {
  /** The picture's own size, so that panning ends at its edges. */
  contentSize?: Size | undefined;
  /** Of several, only the one that is shown takes the keys. The others return to the whole view. */
  active?: boolean;
  /** The keys for left and right turn a page, and pan only with Shift. */
  paged?: boolean;
  onZoom?: ((zoomed: boolean) => void) | undefined;
  /** A single tap, once no second one has followed. */
  onTap?: (() => void) | undefined;
  children: ReactNode;
}

const zoomKeys: Record<string, number> = { "+": 1.5, "=": 1.5, "-": 1 / 1.5, "0": 0 };
const panKeys: Record<string, Point> = {
  ArrowLeft: { x: 80, y: 0 },
  ArrowRight: { x: -80, y: 0 },
  ArrowUp: { x: 0, y: 80 },
  ArrowDown: { x: 0, y: -80 },
};

/** Zooms by pinch, wheel, double tap and the keys + - 0. While zoomed, it keeps drags and the arrow keys for panning. */
export function GalleryZoom({
  contentSize,
  active = true,
  paged = false,
  onZoom,
  onTap,
  children,
}: GalleryZoomProps) {
  const { clock } = useAppState();
  const box = useRef<HTMLDivElement>(null);
  const [{ zoom, glides }, setView] = useState({ zoom: wholeView, glides: false });
  const pointers = useRef(new Map<number, Point>());
  const travelled = useRef(0);
  const waitingTap = useRef<Timer>(undefined);
  const zoomed = isZoomed(zoom);
  const takesKeys = useInReach() && active;

  function change(how: (zoom: Zoom) => Zoom, glides = false): void {
    const viewport = { width: box.current?.clientWidth ?? 0, height: box.current?.clientHeight ?? 0 };
    setView((last) => {
      const wanted = how(last.zoom);
      return { zoom: clampGalleryMatrix(wanted, viewport, contentSize) ?? wanted, glides };
    });
  }

  function pointOf({ clientX, clientY }: { clientX: number; clientY: number }): Point {
    const { left = 0, top = 0 } = box.current?.getBoundingClientRect() ?? {};
    return { x: clientX - left, y: clientY - top };
  }

  function press(down: PointerEvent): void {
    if (down.button !== 0) return;
    if (down.isPrimary) {
      pointers.current.clear();
      travelled.current = 0;
    }
    pointers.current.set(down.pointerId, pointOf(down));
    if (!zoomed && down.isPrimary) return;
    down.stopPropagation();
    down.currentTarget.setPointerCapture(down.pointerId);
  }

  function drag(move: PointerEvent): void {
    const from = pointers.current.get(move.pointerId);
    const to = pointOf(move);
    if (!from || move.buttons === 0) return;
    const other = [...pointers.current].find(([id]) => id !== move.pointerId)?.[1];
    pointers.current.set(move.pointerId, to);
    travelled.current += distance(from, to);
    if (!other && !zoomed) return;
    move.stopPropagation();
    // A pinch scales around the finger that rests. One finger alone only pans.
    const factor = other ? distance(to, other) / (distance(from, other) || 1) : 1;
    change((last) =>
      other ? zoomAround(last, factor, other) : panned(last, { x: to.x - from.x, y: to.y - from.y }),
    );
  }

  function tap(click: MouseEvent): void {
    waitingTap.current?.stop();
    if (travelled.current > slop) {
      // This click only ends a drag.
      click.stopPropagation();
      return;
    }
    const point = pointOf(click);
    if (click.detail % 2 === 0)
      change(() => (zoomed ? wholeView : zoomAround(wholeView, doubleTapScale, point)), true);
    // A third one in a row still belongs to the double tap.
    else if (click.detail === 1) waitingTap.current = onTap && clock.after(secondTapWithin, onTap);
  }

  const wheel = useEffectEvent((turn: WheelEvent) => {
    const { ctrlKey, deltaX, deltaY } = turn;
    if (!ctrlKey && Math.abs(deltaX) > Math.abs(deltaY)) return;
    turn.preventDefault();
    // A pinch on a touchpad comes as small turns of the wheel with Control held.
    const factor = Math.exp(-Math.min(Math.max(deltaY * (ctrlKey ? 0.01 : 0.002), -0.3), 0.3));
    const point = pointOf(turn);
    change((last) => zoomAround(last, factor, point));
  });

  const key = useEffectEvent((pressed: KeyboardEvent) => {
    if (paged && panKeys[pressed.key]?.x && !pressed.shiftKey) return;
    const factor = zoomKeys[pressed.key];
    const step = zoomed && panKeys[pressed.key];
    if (pressed.ctrlKey || pressed.metaKey || pressed.altKey || (factor === undefined && !step)) return;
    pressed.preventDefault();
    pressed.stopPropagation();
    const middle = { x: (box.current?.clientWidth ?? 0) / 2, y: (box.current?.clientHeight ?? 0) / 2 };
    change((last) => (step ? panned(last, step) : zoomAround(last, factor ?? 1, middle)), true);
  });

  const settle = useEffectEvent(() => change((last) => (active ? last : wholeView)));
  const tell = useEffectEvent((now: boolean) => onZoom?.(now));

  // biome-ignore lint/correctness/useExhaustiveDependencies: observing anew settles the view for a new size or state
  useEffect(() => {
    const observer = new ResizeObserver(() => settle());
    if (box.current) observer.observe(box.current);
    return () => observer.disconnect();
  }, [active, contentSize?.width, contentSize?.height]);

  useEffect(() => {
    const over = new AbortController();
    const { signal } = over;
    // React's own listener for the wheel is passive, and couldn't keep the browser from zooming the whole page.
    box.current?.addEventListener("wheel", (turn) => wheel(turn), { passive: false, signal });
    if (takesKeys) window.addEventListener("keydown", (pressed) => key(pressed), { capture: true, signal });
    return () => {
      over.abort();
      waitingTap.current?.stop();
    };
  }, [takesKeys]);

  // At once, or a drag that begins beside the picture could still turn the page.
  useLayoutEffect(() => {
    if (!zoomed) return;
    tell(true);
    return () => tell(false);
  }, [zoomed]);

  const lift = ({ pointerId }: PointerEvent) => pointers.current.delete(pointerId);
  const gestures = {
    onPointerDown: press,
    onPointerMove: drag,
    onPointerUp: lift,
    onPointerCancel: lift,
    onClick: tap,
    // A double click zooms, and does nothing to what lies around.
    onDoubleClick: (twice: MouseEvent) => twice.stopPropagation(),
  };
  return (
    <div ref={box} className={styles.box} data-zoomed={zoomed} data-testid="gallery-zoom" {...gestures}>
      <div
        className={styles.content}
        style={{ transform: `translate(${zoom.x}px, ${zoom.y}px) scale(${zoom.scale})` }}
        data-glides={glides}
      >
        {children}
      </div>
    </div>
  );
}

function panned(zoom: Zoom, by: Point): Zoom {
  return { ...zoom, x: zoom.x + by.x, y: zoom.y + by.y };
}

function distance(a: Point, b: Point): number {
  return Math.hypot(a.x - b.x, a.y - b.y);
}
