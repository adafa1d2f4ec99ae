import { hour, minute } from "#core/durations.ts";
import type { CallSchedule } from "#records/calls/call-schedule.ts";

type Rule = Pick<CallSchedule, "at" | "repeat">;

const startsEarly = 2 * minute;
/** An occurrence counts as running for so long. */
export const runsFor = 3 * hour;
const mostSteps = 4000;

/** When the call that is running or next begins; nothing when none is left. In the calendar of this computer. */
export function occurrence(
  schedule: Rule & Pick<CallSchedule, "cancelled">,
  now: number,
): number | undefined {
  return occurrences(schedule, now, 1)[0];
}

/** That one, and of a call that repeats also those after it, so many in all. */
export function occurrences(
  schedule: Rule & Pick<CallSchedule, "cancelled">,
  now: number,
  count: number,
): number[] {
  if (schedule.cancelled) return [];
  const isLeft = (step: number) => now <= occurrenceAfter(schedule, step) + runsFor;
  if (schedule.repeat === "none") return isLeft(0) ? [schedule.at] : [];
  let [past, found] = isLeft(0) ? [-1, 0] : [0, mostSteps];
  while (found - past > 1) {
    const middle = Math.trunc((past + found) / 2);
    if (isLeft(middle)) found = middle;
    else past = middle;
  }
  return Array.from({ length: count }, (_, later) => occurrenceAfter(schedule, found + later));
}

/** From two minutes before the start to three hours after it. `next` is the occurrence at `now`. */
export function isOpenAt(next: number | undefined, now: number): boolean {
  return next !== undefined && now >= next - startsEarly && now <= next + runsFor;
}

/** Each step takes the time of day from the first start, so a night without that hour changes only its own call. */
function occurrenceAfter({ at, repeat }: Rule, steps: number): number {
  if (steps === 0 || repeat === "none") return at;
  const first = new Date(at);
  const year = first.getFullYear();
  const month = first.getMonth();
  const day = first.getDate();
  const on = (month: number, day: number) =>
    new Date(year, month, day, first.getHours(), first.getMinutes()).getTime();
  switch (repeat) {
    case "daily":
      return on(month, day + steps);
    case "weekly":
      return on(month, day + 7 * steps);
    case "weekdays":
      return on(month, day + daysOfWorkdays(first.getDay(), steps));
    case "monthly":
      return on(month + steps, Math.min(day, new Date(year, month + steps + 1, 0).getDate()));
  }
}

/** How many days lie between a day of the week, 0 for Sunday, and the workday that is so many steps behind it. */
function daysOfWorkdays(weekday: number, steps: number): number {
  const sinceMonday = (weekday + 6) % 7;
  // What begins at a weekend goes on as if it had begun on the Friday before.
  const workday = Math.min(sinceMonday, 4) + steps;
  return Math.trunc(workday / 5) * 7 + (workday % 5) - sinceMonday;
}
