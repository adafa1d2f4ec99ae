import { readJsonObject } from "#core/json.ts";

type BackupFrequency = "off" | "weekly";

/** When backups run by themselves, in the computer's own time, and what they keep. */
export interface BackupPlan {
  readonly freq: BackupFrequency;
  readonly hour: number;
  readonly minute: number;
  /** 1 is Monday, 7 is Sunday. */
  readonly weekday: number;
  /** How many chains a place keeps. */
  readonly keep: number;
  /** A scheduled run waits for a connection that isn't metered. */
  readonly wifiOnly: boolean;
  readonly media: boolean;
}

export const usualPlan: BackupPlan = {
  freq: "off",
  hour: 2,
  minute: 0,
  weekday: 7,
  keep: 3,
  wifiOnly: false,
  media: true,
};

/** Each field that can't be read has its usual value. */
export function readPlan(stored: string | undefined): BackupPlan {
  const fields = readJsonObject(stored ?? "");
  if (!fields) return usualPlan;
  const within = (value: unknown, least: number, most: number, usual: number) =>
    Number.isInteger(value) && Number(value) >= least && Number(value) <= most ? Number(value) : usual;
  const { freq, h, m, wd, keep, wifi, media } = fields;
  return {
    // Earlier versions had a daily plan too.
    freq: freq === "weekly" || freq === "daily" ? "weekly" : "off",
    hour: within(h, 0, 23, usualPlan.hour),
    minute: within(m, 0, 59, usualPlan.minute),
    weekday: within(wd, 1, 7, usualPlan.weekday),
    keep: within(keep, 1, 5, usualPlan.keep),
    wifiOnly: wifi === true,
    media: media !== false,
  };
}

export function writePlan({ freq, hour, minute, weekday, keep, wifiOnly, media }: BackupPlan): string {
  return JSON.stringify({ freq, h: hour, m: minute, wd: weekday, keep, wifi: wifiOnly, media });
}

/** The latest moment of the plan that isn't after this one. */
export function previousSlot(plan: BackupPlan, at: number): number | undefined {
  if (plan.freq === "off") return undefined;
  for (let days = 0; ; days--) {
    const slot = slotOn(plan, at, days);
    if (slot <= at && isoWeekday(slot) === plan.weekday) return slot;
  }
}

/** When the next run is due: now, where a moment of the plan has passed since the last run that succeeded. */
export function nextRun(plan: BackupPlan, now: number, last: number | undefined): number | undefined {
  const previous = previousSlot(plan, now);
  if (previous === undefined) return undefined;
  if (last === undefined || last < previous) return now;
  for (let days = 0; ; days++) {
    const slot = slotOn(plan, now, days);
    if (slot > now && isoWeekday(slot) === plan.weekday) return slot;
  }
}

/** By the calendar, so that the hour stays the same when the clocks change. */
function slotOn({ hour, minute }: BackupPlan, day: number, daysLater: number): number {
  const date = new Date(day);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysLater, hour, minute).getTime();
}

function isoWeekday(time: number): number {
  return new Date(time).getDay() || 7;
}
