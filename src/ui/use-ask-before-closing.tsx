import { useEffect } from "react";
import { useAppState } from "./app-scope.tsx";

/** While it is active, something stands here that would be lost with the window, so the user is asked before that ends. */
export function useAskBeforeClosing(active: boolean): void {
  const { lifecycle } = useAppState();
  useEffect(() => (active ? lifecycle.holdField() : undefined), [active, lifecycle]);
}
