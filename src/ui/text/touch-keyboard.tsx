/** Whether a field that takes the cursor brings up a keyboard, which covers half of the window. */
export function hasTouchKeyboard(): boolean {
  return matchMedia("(pointer: coarse)").matches;
}
