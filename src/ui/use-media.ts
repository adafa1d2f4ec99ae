import { useCallback, useSyncExternalStore } from "react";

/** Whether a media query holds, such as "(prefers-reduced-motion: reduce)". */
export function useMedia(query: string): boolean {
  const follow = useCallback(
    (draw: () => void) => {
      const list = matchMedia(query);
      list.addEventListener("change", draw);
      return () => list.removeEventListener("change", draw);
    },
    [query],
  );
  return useSyncExternalStore(follow, () => matchMedia(query).matches);
}
