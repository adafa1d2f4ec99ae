import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { useLang } from "../language/lang-scope.tsx";
import { type Colour, css, mix } from "../theme/colour.ts";
import styles from "./spectrum-bar.module.css";

interface SpectrumBarProps {
  /** Its name for screen readers. */
  name: string;
  /** From one end to the other. */
  colors: readonly [Colour, ...Colour[]];
  /** From 0 to 1. */
  value: number;
  onChanged: (value: number) => void;
  testId?: string;
}

const steps: Record<string, number> = {
  ArrowLeft: -0.01,
  ArrowDown: -0.01,
  ArrowRight: 0.01,
  ArrowUp: 0.01,
  PageDown: -0.1,
  PageUp: 0.1,
  Home: -1,
  End: 1,
};

/** A slider over a gradient, for one component of a colour, such as its hue. */
export function SpectrumBar({ name, colors, value, onChanged, testId }: SpectrumBarProps) {
  const lang = useLang();
  const at = within(value);
  const before = useRef(at);
  const [from, to] = colors;
  // The knob shows the chosen colour only on a gradient of two colours.
  const fill = to !== undefined && colors.length === 2 ? css(mix(from, to, at)) : undefined;
  const stops = colors.length === 1 ? [from, from] : colors;

  function press(pointer: PointerEvent<HTMLElement>): void {
    const { buttons, currentTarget, pointerId } = pointer;
    if (buttons !== 1) return;
    before.current = at;
    currentTarget.setPointerCapture(pointerId);
    // A finger that drags moves no focus by itself, and the keys go on from where the pointer left off.
    currentTarget.focus({ preventScroll: true });
    drag(pointer);
  }

  /** Follows the pointer. One that was pressed elsewhere, such as to select a text, only passes by. */
  function drag({ clientX, currentTarget, pointerId }: PointerEvent<HTMLElement>): void {
    if (!currentTarget.hasPointerCapture(pointerId)) return;
    const { left, width } = currentTarget.getBoundingClientRect();
    onChanged(within((clientX - left) / width));
  }

  function step(event: KeyboardEvent): void {
    const by = steps[event.key];
    if (by === undefined) return;
    event.preventDefault();
    onChanged(within(at + by));
  }

  return (
    <div
      className={styles.bar}
      style={{ backgroundImage: `linear-gradient(to right, ${stops.map(css).join(", ")})` }}
      role="slider"
      tabIndex={0}
      aria-label={lang.tx(name)}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(at * 100)}
      data-testid={testId}
      onPointerDown={press}
      onPointerMove={drag}
      // The finger has gone on to scroll what the bar stands in.
      onPointerCancel={() => onChanged(before.current)}
      onKeyDown={step}
    >
      <span
        className={styles.thumb}
        style={{ left: `clamp(0px, ${at * 100}% - 13px, 100% - 26px)`, background: fill }}
      />
    </div>
  );
}

function within(value: number): number {
  return Math.min(Math.max(value, 0), 1);
}
