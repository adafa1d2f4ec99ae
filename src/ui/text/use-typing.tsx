import { type RefObject, useEffect, useEffectEvent, useLayoutEffect } from "react";
import { buttonAt } from "../gestures/leave-cursor.tsx";
import { useInReach } from "../reach.tsx";
import { hasTouchKeyboard } from "./touch-keyboard.tsx";

/**
 * What is typed on this page goes into this field, whatever was clicked before. A click brings the cursor back here before it opens anything, so
 * what it opens takes the cursor from here, and returns it here. Whoever has moved elsewhere by keys stays there until they write.
 */
export function useTyping(field: RefObject<HTMLElement | null>): void {
  const inReach = useInReach();
  useTyped(() => field.current?.focus({ preventScroll: true }));
  useEffect(() => {
    if (!inReach) return;
    const clicked = ({ button, detail, target }: MouseEvent) => {
      const { activeElement } = document;
      // Keys and screen readers click without a count, and so does the right button.
      const isPointer = detail > 0 || button === 2;
      const isWriting = activeElement?.matches(":read-write") && !buttonAt(target as Element);
      if (!isPointer || hasTouchKeyboard() || isWriting) return;
      // The cursor would take along what is still marked.
      if (getSelection()?.isCollapsed === false) (activeElement as HTMLElement).blur();
      else field.current?.focus({ preventScroll: true });
    };
    const over = new AbortController();
    window.addEventListener("click", clicked, { capture: true, signal: over.signal });
    window.addEventListener("contextmenu", clicked, { capture: true, signal: over.signal });
    return () => over.abort();
  }, [field, inReach]);
}

/**
 * Runs when somebody types a letter or pastes beside all fields of this page. The field that has the cursor then gets it. One that comes
 * later has to be given the letter.
 */
export function useTyped(giveCursor: (letter?: string) => void): void {
  const inReach = useInReach();
  const give = useEffectEvent(giveCursor);
  // Before the next key, which would go nowhere.
  useLayoutEffect(() => {
    if (!inReach) return;
    const typed = ({ altKey, ctrlKey, defaultPrevented, key, metaKey, target }: globalThis.KeyboardEvent) => {
      // The target may be a field that has just gone.
      if (defaultPrevented || altKey || document.activeElement?.matches(":read-write")) return;
      // The space bar presses what has the focus, but not a list that has it since its scrollbar was dragged.
      const isPressed =
        key === " " && (target as Element).matches("a, article, button, input, summary, [role]");
      const isText = key.length === 1 && !isPressed;
      if (ctrlKey || metaKey) {
        if (key.toLowerCase() === "v") give();
      } else if (isText) give(key);
    };
    window.addEventListener("keydown", typed);
    return () => window.removeEventListener("keydown", typed);
  }, [inReach]);
}
