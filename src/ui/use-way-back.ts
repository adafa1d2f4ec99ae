import { useEffect, useEffectEvent } from "react";
import { usePlace } from "./over/place-scope.tsx";

/** While a view is in such a state, the user's way back ends that, and only the next time leaves the page. */
export function useWayBack(active: boolean, undo: () => void): void {
  const { app, layer } = usePlace();
  const end = useEffectEvent(undo);
  useEffect(() => (active ? app.pages.stepIn(layer, () => end()) : undefined), [active, app, layer]);
}

/** While it is active, the user's way back does nothing. */
export function useNoWayBack(active: boolean): void {
  const { app, layer } = usePlace();
  useEffect(() => (active ? app.pages.stepIn(layer, undefined) : undefined), [active, app, layer]);
}
