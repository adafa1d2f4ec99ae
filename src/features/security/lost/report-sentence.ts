/*
 * Words the relay's answer to a report as one sentence for the user, from the number of devices
 * and the lane, with singular and plural kept apart.
 */
import type { LostReport } from "./lost-device.ts";

/** What the user is told once the relay has taken their report. */
export function reportSentence({ devices, lane }: LostReport): string {
  if (devices === 0) return "Reported. No other device is signed in to this account right now.";
  if (lane === "slow") {
    return devices === 1
      ? "Reported. This device joined your account recently, so 1 device is cut off now and erases itself in 48 hours unless the report is cancelled."
      : `Reported. This device joined your account recently, so ${devices} devices are cut off now and erase themselves in 48 hours unless the report is cancelled.`;
  }
  // Every lane other than "slow" ends here, so 3 devices in lane "fast" give "3 devices erase
  // themselves".
  return devices === 1
    ? "Reported. 1 device erases itself as soon as it hears of it."
    : `Reported. ${devices} devices erase themselves as soon as they hear of it.`;
}
