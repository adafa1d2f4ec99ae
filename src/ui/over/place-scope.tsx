import { createContext, type ReactNode, useContext, useEffect, useMemo } from "react";
import { useAppState } from "../app-scope.tsx";
import { Place } from "./place.ts";

type Surroundings = {
  [Name in "layer" | "sheets" | "leave" | "area" | "isPublic"]?: Place[Name] | undefined;
};

const PlaceContext = createContext<Surroundings>({});

/** Where this view stands, for whatever it opens or has to say. */
export function usePlace(): Place {
  const app = useAppState();
  const { layer, sheets = "floating", leave, area, isPublic } = useContext(PlaceContext);
  const here = useMemo(
    () => new Place(app, layer, undefined, leave, area, isPublic),
    [app, layer, leave, area, isPublic],
  );
  // The same object is kept when the window's width changes, or a caller that awaits an answer would find it `gone`.
  here.sheets = sheets;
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
  const { layer, sheets, leave, area, isPublic } = { ...around, ...given(changes) };
  const inside = useMemo(
    () => ({ layer, sheets, leave, area, isPublic }),
    [layer, sheets, leave, area, isPublic],
  );
  return <PlaceContext value={inside}>{children}</PlaceContext>;
}

/** Around a wide layout, where a sheet from below would be far from the eye: they open as popups there. */
export function PopupSheets({ when = true, children }: { when?: boolean; children: ReactNode }) {
  return <PlaceScope sheets={when ? "popup" : undefined}>{children}</PlaceScope>;
}

/** Without the names whose value is missing, which would hide those of the surroundings. */
function given(changes: Surroundings): Surroundings {
  return Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
}
