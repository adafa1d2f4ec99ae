import type { Front } from "../platform.ts";

export const pageFront: Front = {
  get inFront() {
    return document.visibilityState === "visible" && document.hasFocus();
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
