import { createContext, useContext } from "react";
import { useMedia } from "./use-media.ts";

const twoPaneMin = 700;

/** Whether the window has room for two panes, and for sheets as popups. */
export function useWideWindow(): boolean {
  return useMedia(`(min-width: ${twoPaneMin}px)`);
}

/** Around a home that has room for a conversation beside the list. */
export const TwoPaneScope = createContext(false);

/** Whether this view stands in one of two panes. */
export function useTwoPane(): boolean {
  return useContext(TwoPaneScope);
}
