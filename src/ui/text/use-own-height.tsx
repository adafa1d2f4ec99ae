import { type RefObject, useLayoutEffect } from "react";

/** Lets a field grow with its text where the browser doesn't know `field-sizing`. */
export function useOwnHeight(field: RefObject<HTMLElement | null>, text: string): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each text has its own height
  useLayoutEffect(() => {
    const { current } = field;
    if (!current?.matches("textarea") || CSS.supports("field-sizing", "content")) return;
    current.style.height = "";
    const edges = current.offsetHeight - current.clientHeight;
    current.style.height = `${current.scrollHeight + edges}px`;
  }, [field, text]);
}
