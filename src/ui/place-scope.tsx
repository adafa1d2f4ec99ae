import { createContext, type ReactNode, useContext, useEffect, useMemo } from "react";
import type { LayerName } from "../app/layer-order.ts";
import { useAppState } from "./app-scope.tsx";
import { Place, type SheetForm } from "./place.ts";

const LayerContext = createContext<LayerName>("main");
const SheetsContext = createContext<SheetForm>("floating");

/** Where this view stands, for whatever it opens or has to say. */
export function usePlace(): Place {
  const app = useAppState();
  const layer = useContext(LayerContext);
  const sheets = useContext(SheetsContext);
  const here = useMemo(() => new Place(app, layer, sheets), [app, layer, sheets]);
  useEffect(() => {
    here.left = false;
    return () => {
      here.left = true;
    };
  }, [here]);
  return here;
}

/** What is opened in here lies above this layer, and below whatever covers it. */
export function LayerScope({ layer, children }: { layer: LayerName; children: ReactNode }) {
  return <LayerContext value={layer}>{children}</LayerContext>;
}

/** Around a wide layout, where a sheet from below would be far from the hand: they open as popups there. */
export function PopupSheets({ children }: { children: ReactNode }) {
  return <SheetsContext value="popup">{children}</SheetsContext>;
}

/** Around the content of such a popup. */
export function DesktopPopupScope({ children }: { children: ReactNode }) {
  return <SheetsContext value="nested">{children}</SheetsContext>;
}
