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
  const openMenu = (asked?: MouseEvent) => showActions(here, { ...row, marked: asked && markedIn(asked) });
  const waiting = useRef<Timer>(undefined);

  function tap(): void {
    const { deleted, mediaKind, replyToWire } = message;
    if (!here.gone && !deleted && mediaKind === "none" && replyToWire !== undefined) onJumpTo(replyToWire);
  }

  function tapTwice({ currentTarget }: MouseEvent): void {
    const act = doubleTap(here, row);
    if (!act) return;
    currentTarget.ownerDocument.getSelection()?.empty();
    act();
  }

  return {
    ...useLongPress(onLongPress ?? openMenu, openMenu),
    onClick(click: MouseEvent) {
      waiting.current?.stop();
      if ((click.target as Element).closest("a, button")) return;
      if (click.detail === 2 && !isOnWords(click)) tapTwice(click);
      else if (click.detail < 2 && !markedIn(click))
        waiting.current = here.app.clock.after(secondTapWithin, tap);
    },
  };
}

/** The marked text, if some of it is in this bubble. */
function markedIn({ currentTarget }: MouseEvent): string | undefined {
  const selection = currentTarget.ownerDocument.getSelection();
  return selection?.containsNode(currentTarget, true) ? selection.toString() : undefined;
}

/**
 * Whether a double click has marked some of the text on which it was, or between two of its lines. A finger marks nothing. What a mouse
 * has marked doesn't tell where it was: beside the text, that is the nearest word, and on the last half of a word's last letter, the space
 * behind it.
 */
function isOnWords({ clientX: x, clientY: y, currentTarget: { ownerDocument } }: MouseEvent): boolean {
  const selection = ownerDocument.getSelection();
  if (!selection?.anchorNode || selection.isCollapsed) return false;
  const words = ownerDocument.createRange();
  words.selectNodeContents(selection.anchorNode);
  return [...words.getClientRects()].some(
    ({ left, right, top, bottom }) => left <= x && x <= right && top - 2 <= y && y <= bottom + 2,
  );
}
