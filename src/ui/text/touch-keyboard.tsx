import { lastWasFinger } from "../over/popups/last-press.tsx";

/**
 * Whether a field that takes the cursor brings up a keyboard, which covers half of the window. On a laptop that is folded back, only the
 * finger tells: its system may still count on the mouse.
 */
export function hasTouchKeyboard(): boolean {
  return lastWasFinger() || matchMedia("(pointer: coarse)").matches;
}
