import { useEffect } from "react";

/** While it is active, the browser asks the user before it closes or reloads the window. */
export function useAskBeforeClosing(active: boolean): void {
  useEffect(() => {
    if (!active) return;
    const ask = (leaving: Event) => leaving.preventDefault();
    window.addEventListener("beforeunload", ask);
    return () => window.removeEventListener("beforeunload", ask);
  }, [active]);
}
