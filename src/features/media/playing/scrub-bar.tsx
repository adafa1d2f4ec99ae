import { type CSSProperties, type KeyboardEvent, type PointerEvent, useState } from "react";
import { useLang } from "#ui/language/lang-scope.tsx";
import { fmtDur } from "../recording-time.ts";
import type { PlayerState } from "./player.ts";
import styles from "./scrub-bar.module.css";

/** Where a bar stands, and what the time beside it says: the finger's place during a drag, else the player's. */
export function useScrub({ ended, playing, position }: PlayerState, total: number) {
  const [dragged, onDrag] = useState<number>();
  const played = ended ? 0 : position;
  const shown = dragged === undefined || total === 0 ? played : dragged * total;
  const fraction = dragged ?? (total > 0 ? Math.min(played / total, 1) : 0);
  const dragging = dragged !== undefined;
  return { dragging, fraction, isUnderWay: playing || dragging || shown > 0, onDrag, shown, total };
}

interface ScrubBarProps {
  scrub: ReturnType<typeof useScrub>;
  /** Given a point from 0 to 1. Without it the bar is only a track. */
  onSeek: ((fraction: number) => unknown) | undefined;
  /** From 0 to 1. */
  buffered?: number;
  testId: string;
}

/**
 * Shows how far something has played, and lets the user seek. Its colours are `--played`, `--buffered` and `--track`, of whatever it stands
 * in.
 */
export function ScrubBar({ scrub, onSeek, buffered = 0, testId }: ScrubBarProps) {
  const { dragging, fraction, onDrag, shown, total } = scrub;
  const lang = useLang();
  const style = { "--at": fraction, "--loaded": buffered } as CSSProperties;
  const track = <span className={styles.track} />;
  if (!onSeek)
    return (
      <div className={styles.bar} style={style} data-testid={testId}>
        {track}
      </div>
    );

  function press(down: PointerEvent): void {
    if (down.button !== 0) return;
    // What it stands in would take the drag for a swipe or a long press.
    down.stopPropagation();
    down.currentTarget.setPointerCapture(down.pointerId);
    onDrag(fractionAt(down));
  }

  function key(pressed: KeyboardEvent): void {
    const step = Math.min(0.1, 5 / total);
    const back = fraction - step;
    const on = fraction + step;
    const to = { ArrowLeft: back, ArrowDown: back, ArrowRight: on, ArrowUp: on, Home: 0, End: 1 }[
      pressed.key
    ];
    if (to === undefined) return;
    pressed.preventDefault();
    pressed.stopPropagation();
    onSeek?.(to);
  }

  return (
    <div
      className={styles.bar}
      style={style}
      role="slider"
      tabIndex={0}
      aria-label={lang.tx("Position")}
      aria-valuenow={Math.round(fraction * 100)}
      aria-valuetext={`${fmtDur(shown)} / ${fmtDur(total)}`}
      data-dragging={dragging}
      data-testid={testId}
      onPointerDown={press}
      onPointerMove={(move) => dragging && onDrag(fractionAt(move))}
      onPointerUp={(up) => dragging && onSeek(fractionAt(up))}
      onLostPointerCapture={() => onDrag(undefined)}
      onClick={(click) => click.stopPropagation()}
      onKeyDown={key}
    >
      {track}
      <span className={styles.thumb} data-testid={`${testId}-thumb`} />
    </div>
  );
}

function fractionAt({ clientX, currentTarget }: PointerEvent): number {
  const { left, width } = currentTarget.getBoundingClientRect();
  return width > 0 ? Math.min(Math.max((clientX - left) / width, 0), 1) : 0;
}
