import { type FocusEvent, type KeyboardEvent, useRef } from "react";

/**
 * For a button that calls somebody: keys press it only where they have led to it. Once a call has ended, or another one was removed from
 * the list, the cursor is there by itself, and the next key isn't meant for it. Screen readers click without a key.
 */
export function useLedByKeys() {
  const isLed = useRef(false);

  function reach({ currentTarget, relatedTarget }: FocusEvent): void {
    const viewOf = (element: Element | null) => element?.closest("[data-reach]");
    isLed.current ||= viewOf(relatedTarget) === viewOf(currentTarget);
  }

  /** Whoever looks into another window comes back to the same button. */
  function leave({ currentTarget }: FocusEvent): void {
    isLed.current &&= currentTarget.ownerDocument.activeElement === currentTarget;
  }

  function press(event: KeyboardEvent): void {
    // Tab leads here from the open chat as well, which is a view of its own.
    if (event.key === "Tab") isLed.current = true;
    else if (!isLed.current && [" ", "Enter"].includes(event.key)) event.preventDefault();
  }

  return { onBlur: leave, onFocus: reach, onKeyDown: press, onKeyUp: press };
}
