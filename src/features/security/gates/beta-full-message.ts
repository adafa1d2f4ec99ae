import type { Words } from "#ui/language/lang.ts";

/** `cap` is the number of seats, and 0 or less when the relay didn't say. `foreignHost` is that of a relay that isn't Velmura's own. */
export function messageFor(cap: number, foreignHost?: string): Words {
  if (foreignHost !== undefined)
    return [
      "{0} has no room for new accounts. Ask whoever runs it. Keep Velmura installed — it checks again when you open it (at most every 30 minutes) and lets you in once it may.",
      foreignHost,
    ];
  const seats = cap > 0 ? `All ${cap.toLocaleString("en-US")} beta seats` : "All the beta seats";
  return `${seats} are taken right now. We will open more soon. Keep Velmura installed — it checks again when you open it (at most every 30 minutes) and lets you in once a seat is free.`;
}
