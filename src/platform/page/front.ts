/*
 * Reads sight and focus from the document at each access, and calls a follower on events that may
 * change either. The function `follow` returns removes all three listeners.
 */
import type { Front } from "../platform.ts";

export const pageFront: Front = {
  get inFront() {
    return this.visible && document.hasFocus();
  },
  get visible() {
    return document.visibilityState === "visible";
  },
  follow(change) {
    const ending = new AbortController();
    const { signal } = ending;
    document.addEventListener("visibilitychange", change, { signal });
    window.addEventListener("focus", change, { signal });
    window.addEventListener("blur", change, { signal });
    return () => ending.abort();
  },
};
