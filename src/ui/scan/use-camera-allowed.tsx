import { useEffect, useEffectEvent } from "react";

/** Does this when the user allows the camera after all, which they do in another window. */
export function useCameraAllowed(isRefused: boolean, tryAgain: () => void): void {
  const follow = useEffectEvent(tryAgain);
  useEffect(() => {
    if (!isRefused) return undefined;
    const over = new AbortController();
    navigator.permissions.query({ name: "camera" }).then(
      (permission) => permission.addEventListener("change", () => follow(), { signal: over.signal }),
      // Not every browser tells. The user then opens the page anew.
      () => {},
    );
    return () => over.abort();
  }, [isRefused]);
}
