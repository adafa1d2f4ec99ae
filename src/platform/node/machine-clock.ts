/*
 * Runs a clock on Node's timers, giving it a way to cancel each one.
 */
import { MachineClock } from "../clock.ts";

/** The time of this computer. */
export function machineClock(failed: (error: unknown) => void): MachineClock {
  return new MachineClock((ms, run) => {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  }, failed);
}
