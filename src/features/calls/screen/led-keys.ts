import type { KeyboardEvent } from "react";
import { wasGivenCursor } from "#ui/reach.tsx";

/**
 * For a button that calls somebody: keys don't press it where the program itself has brought the cursor. That is so once a call has ended, or
 * another one was removed from the list, and the next key isn't meant for it.
 */
export const ledKeys = { onKeyDown: judge, onKeyUp: judge };

function judge(event: KeyboardEvent): void {
  if ([" ", "Enter"].includes(event.key) && wasGivenCursor(event.currentTarget)) event.preventDefault();
}
