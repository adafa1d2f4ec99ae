import { useEffect, useEffectEvent } from "react";
import { usePlace } from "./over/place-scope.tsx";

/** While a view is in such a state, the user's way back ends that, and only the next time leaves the page. */
export function useWayBack(active: boolean, undo: () => void): void {
  const { app, layer, area, leave } = usePlace();
  const end = useEffectEvent(undo);
  useEffect(
    () => (active ? app.pages.stepIn({ layer, area, leave }, () => end()) : undefined),
    [active, app, layer, area, leave],
  );
}

/** While it is active, the user's way back does nothing. */
export function useNoWayBack(active: boolean): void {
  const { app, layer, area, leave } = usePlace();
  useEffect(
    () => (active ? app.pages.stepIn({ layer, area, leave }, undefined) : undefined),
    [active, app, layer, area, leave],
  );
}

/** While it is active, no notice or link leads away: what is on the page can't be had again. */
export function useKeptPage(active: boolean): void {
  const { app, leave } = usePlace();
  useEffect(() => (active ? app.pages.keep({ leave }) : undefined), [active, app, leave]);
}
