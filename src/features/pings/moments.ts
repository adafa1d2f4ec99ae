import { monthNames } from "#ui/language/time-labels.ts";

const anHour = 3_600_000;

/** A local date and time. January is 1. */
interface Parts {
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
}

function partsOf(time: number): Parts {
  const date = new Date(time);
  return {
    year: date.getFullYear(),
    month: date.getMonth() + 1,
    day: date.getDate(),
    hour: date.getHours(),
    minute: date.getMinutes(),
  };
}

/** On the full minute. A day that the month doesn't have becomes its last. */
function withParts(time: number, changes: Partial<Parts>): number {
  const parts = { ...partsOf(time), ...changes };
  return new Date(
    parts.year,
    parts.month - 1,
    Math.min(parts.day, daysIn(parts)),
    parts.hour,
    parts.minute,
  ).getTime();
}

function daysIn({ year, month }: Parts): number {
  return new Date(year, month, 0).getDate();
}

/** On a full five minutes. Not by the clock on the wall: in autumn, an hour of it comes twice. */
function inAnHour(now: number, round: (steps: number) => number): number {
  const minute = Math.floor((now + anHour) / 60_000);
  return round(minute / 5) * 5 * 60_000;
}

export function defaultAt(now: number): number {
  return inAnHour(now, Math.ceil);
}

/** Times that are offered for a ping. They count days on the calendar: one on which the clocks change isn't 24 hours long. */
export const quickChoices: Readonly<Record<string, (now: number) => number>> = {
  "In 1 hour": (now) => inAnHour(now, Math.floor),
  "This evening": (now) => (onDay(now, 0, 18) > now ? onDay(now, 0, 18) : onDay(now, 1, 18)),
  "Tomorrow 9 AM": (now) => onDay(now, 1, 9),
};

function onDay(now: number, daysAhead: number, hour: number): number {
  const { year, month, day } = partsOf(now);
  return new Date(year, month - 1, day + daysAhead, hour).getTime();
}

/** One part of a moment, and how it is picked. */
export interface MomentBox {
  readonly title: string;
  readonly value: number;
  readonly options: readonly number[];
  readonly labelOf: (option: number) => string;
  /** The moment with this option in place of the value. */
  readonly choose: (option: number) => number;
}

export function boxesOf(at: number, now: number) {
  const parts = partsOf(at);
  const afternoon = parts.hour < 12 ? 0 : 1;
  const box = (
    title: string,
    part: keyof Parts,
    options: number[],
    more: Partial<MomentBox> = {},
  ): MomentBox => ({
    title,
    options,
    value: parts[part],
    labelOf: String,
    choose: (option) => withParts(at, { [part]: option }),
    ...more,
  });
  return {
    day: box("Day", "day", series(1, daysIn(parts))),
    month: box("Month", "month", series(1, 12), { labelOf: (month) => monthNames[month - 1] ?? "" }),
    year: box("Year", "year", series(partsOf(now).year, 6)),
    hour: box("Hour", "hour", series(1, 12), {
      value: parts.hour % 12 || 12,
      choose: (hour) => withParts(at, { hour: (hour % 12) + 12 * afternoon }),
    }),
    minute: box("Minute", "minute", series(0, 12, 5), {
      labelOf: (minute) => String(minute).padStart(2, "0"),
    }),
    ampm: box("AM / PM", "hour", [0, 1], {
      value: afternoon,
      labelOf: (half) => (half ? "PM" : "AM"),
      choose: (half) => withParts(at, { hour: (parts.hour % 12) + 12 * half }),
    }),
  };
}

function series(first: number, length: number, step = 1): number[] {
  return Array.from({ length }, (_, index) => first + index * step);
}
