import { minute } from "#core/durations.ts";
import { asInteger } from "#core/json.ts";

const lateness = 15 * minute;
const most = 50;

/** Which messages are sent again to a device that missed them. Times are milliseconds. */
export const copyResend = { floorOf, newest };

/**
 * The time from which to resend, given the time that the device claims. Undefined if that isn't a time or lies too
 * far ahead. Never earlier than `window`, which is how long the relay keeps messages.
 */
function floorOf(value: unknown, now: number, window: number): number | undefined {
  const since = asInteger(value) ?? 0;
  if (!(since > 0 && since <= now + lateness)) return undefined;
  return Math.max(since - lateness, now - window);
}

/** The last ones, oldest first. */
function newest<T>(messages: Iterable<T>, timeOf: (message: T) => number): T[] {
  return [...messages].sort((a, b) => timeOf(a) - timeOf(b)).slice(-most);
}
