import { createContext, useCallback, useContext } from "react";
import { useSelected } from "../ui/app-scope.tsx";
import type { Visit } from "./visit.ts";

/** Gives the views of a conversation its visit. */
export const VisitScope = createContext<Visit | undefined>(undefined);

/** The visit, for what a tap does. It draws nothing again. */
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
