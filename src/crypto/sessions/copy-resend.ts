import { asInteger } from "#core/json.ts";

const lateness = 900_000;
const most = 50;

/** Which messages are sent again to a device that missed them. Times are milliseconds. */
export const copyResend = { floorOf, newest };

/**
 * From when on, by what the device itself says. Nothing for what can't be a time, or lies too far ahead. The relay
 * kept nothing from before its window.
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
