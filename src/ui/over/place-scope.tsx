import { createContext, type ReactNode, useContext, useEffect, useMemo } from "react";
import { useAppState } from "../app-scope.tsx";
import { Place } from "./place.ts";

type Surroundings = {
  [Name in "layer" | "inSheet" | "leave" | "area" | "isPublic"]?: Place[Name] | undefined;
};

const PlaceContext = createContext<Surroundings>({});

/** Where this view stands, for whatever it opens or has to say. */
export function usePlace(): Place {
  const app = useAppState();
  const { layer, inSheet, leave, area, isPublic } = useContext(PlaceContext);
  const here = useMemo(
    () => new Place(app, layer, inSheet, leave, area, isPublic),
    [app, layer, inSheet, leave, area, isPublic],
  );
  useEffect(() => {
    here.closed = false;
    return () => {
      here.closed = true;
    };
  }, [here]);
  return here;
}

/** Puts all that is in it into another place. */
export function PlaceScope({ children, ...changes }: Surroundings & { children: ReactNode }) {
  const around = useContext(PlaceContext);
  const { layer, inSheet, leave, area, isPublic } = { ...around, ...given(changes) };
  const inside = useMemo(
    () => ({ layer, inSheet, leave, area, isPublic }),
    [layer, inSheet, leave, area, isPublic],
  );
  return <PlaceContext value={inside}>{children}</PlaceContext>;
}

/** Without the names whose value is missing, which would hide those of the surroundings. */
function given(changes: Surroundings): Surroundings {
  return Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
}
