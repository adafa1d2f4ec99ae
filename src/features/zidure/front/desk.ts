import { createContext, useContext } from "react";

interface Desk {
  /** There is a rail beside the tabs, and each has its pages in a column. */
  readonly wide: boolean;
  /** There is room for a panel beside a column. */
  readonly hasPanels: boolean;
  /** Leads back to the beginning of the tab. */
  readonly toTop: () => void;
}

/** Around the tabs of the public side: how they are laid out. */
export const DeskContext = createContext<Desk>({ wide: false, hasPanels: false, toTop: () => {} });

export function useDesk(): Desk {
  return useContext(DeskContext);
}
