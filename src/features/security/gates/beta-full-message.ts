/** `cap` is the number of seats, and 0 or less when the relay didn't say. */
export function messageFor(cap: number): string {
  const seats = cap > 0 ? `All ${cap.toLocaleString("en-US")} beta seats` : "All the beta seats";
  return `${seats} are taken right now. We will open more soon. Keep Velmura installed — it checks again when you open it (at most every 30 minutes) and lets you in once a seat is free.`;
}
