import type { Words } from "#ui/language/lang.ts";

/** `cap` is the number of seats, and 0 or less when the relay didn't say. `foreignHost` is that of a relay that isn't Velmura's own. */
export function messageFor(cap: number, foreignHost?: string): Words {
  if (foreignHost !== undefined)
    return [
      "Ask whoever runs {0} to let you in. Velmura tries again when you open it, at most every 30 minutes.",
      foreignHost,
    ];
  const seats = cap > 0 ? `All ${cap.toLocaleString("en-US")} beta seats` : "All the beta seats";
  return `${seats} are taken right now. We will open more soon. Keep Velmura installed — it checks again when you open it (at most every 30 minutes) and lets you in once a seat is free.`;
}
