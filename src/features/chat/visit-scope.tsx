import { createContext, useCallback, useContext, useMemo } from "react";
import { useSelected } from "#ui/app-scope.tsx";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import type { Visit } from "./visit.ts";

/** Gives the views of a conversation its visit. */
export const VisitScope = createContext<Visit | undefined>(undefined);

/** The visit, for event handlers. It doesn't subscribe the view to changes. */
export function useVisitState(): Visit {
  const visit = useContext(VisitScope);
  if (!visit) throw new Error("this view stands outside a conversation");
  return visit;
}

/** What a view shows of the visit, as `useApp` does for the application, but without waiting for a frame. */
export function useVisit<T>(select: (visit: Visit) => T): T {
  const visit = useVisitState();
  const subscribe = useCallback((draw: () => void) => visit.listen(draw), [visit]);
  return useSelected(subscribe, () => select(visit));
}

/**
 * A place that lasts as long as the visit, for actions begun by a row or a bar that may be unmounted before they
 * end.
 */
export function useChatPlace(): Place {
  const visit = useContext(VisitScope);
  const own = usePlace();
  return useMemo(() => (visit ? new ChatPlace(own, visit) : own), [own, visit]);
}

class ChatPlace extends Place {
  constructor(
    { app, layer, inSheet, leave }: Place,
    private readonly visit: Visit,
  ) {
    super(app, layer, inSheet, leave);
  }

  override get gone(): boolean {
    return this.visit.ended.aborted || super.gone;
  }
}
