import { type MouseEvent, useRef } from "react";
import type { Timer } from "#platform/clock.ts";
import { secondTapWithin, useLongPress } from "#ui/gestures/long-press.ts";
import type { Place } from "#ui/over/place.ts";
import { doubleTap } from "./actions/double-tap.ts";
import { showActions } from "./actions/menu/action-sheet.tsx";
import type { BubbleProps } from "./bubble-props.ts";

/** What taps and presses on a bubble do. Spread what this gives over its frame. */
export function useFrameGestures(here: Place, row: BubbleProps) {
  const { message, onJumpTo, onLongPress } = row;
  const openMenu = () => showActions(here, row);
  const waiting = useRef<Timer>(undefined);

  function tap(): void {
    const { deleted, mediaKind, replyToWire } = message;
    if (!here.gone && !deleted && mediaKind === "none" && replyToWire !== undefined) onJumpTo(replyToWire);
  }

  return {
    ...useLongPress(onLongPress ?? openMenu, openMenu),
    onMouseDown(press: MouseEvent) {
      // Where a double tap does something, it doesn't mark a word as well.
      if (press.detail === 2 && doubleTap(here, row)) press.preventDefault();
    },
    onClick(click: MouseEvent) {
      waiting.current?.stop();
      if (isForSomethingElse(click)) return;
      if (click.detail === 2) doubleTap(here, row)?.();
      else if (click.detail < 2) waiting.current = here.app.clock.after(secondTapWithin, tap);
    },
  };
}

/** Whether the click was on a link or a button in the bubble, or ended a text selection. */
function isForSomethingElse({ currentTarget, target }: MouseEvent): boolean {
  const marked = currentTarget.ownerDocument.getSelection();
  const marks = marked?.isCollapsed === false && currentTarget.contains(marked.anchorNode);
  return marks || (target as Element).closest("a, button") !== null;
}
