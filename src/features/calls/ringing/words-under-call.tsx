import { useLayoutEffect } from "react";
import { useApp } from "#ui/app-scope.tsx";

/**
 * A call can come in the middle of a word, and its screen takes the cursor. What the user types until they look up goes into the field
 * that had it, and no key sends it meanwhile.
 */
export function useWordsUnderCall(): void {
  const rings = useApp(({ calls }) => calls.engine.phase === "incoming");
  useLayoutEffect(() => {
    const field = document.activeElement as HTMLInputElement | HTMLTextAreaElement;
    if (!rings || !field.matches(":read-write")) return;
    const write = ({ key, target }: KeyboardEvent) => {
      if (key.length !== 1 || (target as Element).matches("button, :read-write")) return;
      field.setRangeText(key, field.selectionStart ?? 0, field.selectionEnd ?? 0, "end");
      field.dispatchEvent(new Event("input", { bubbles: true }));
    };
    window.addEventListener("keypress", write);
    return () => window.removeEventListener("keypress", write);
  }, [rings]);
}
