import { monthNames } from "#ui/language/time-labels.ts";

export type DateUnit = "date" | "month" | "year";

/** The current year and the next two. */
const yearsAhead = 2;

/** Midnight of that day. One that the month doesn't have becomes its last; January is 0. */
export function vidovArDay(year: number, month: number, day: number): number {
  const last = new Date(year, month + 1, 0).getDate();
  return new Date(year, month, Math.min(Math.max(1, day), last)).getTime();
}

/** A step round the days of the month, the months of the year, or the years in which a call can be planned. */
export function vidovArStep(day: number, unit: DateUnit, step: 1 | -1, earliest: number): number {
  const from = new Date(day);
  const today = new Date(earliest);
  const year = from.getFullYear();
  const month = from.getMonth();
  const date = from.getDate();
  const around = (value: number, first: number, count: number) =>
    first + ((value + step - first + count) % count);
  const stepped = {
    date: () => vidovArDay(year, month, around(date, 1, new Date(year, month + 1, 0).getDate())),
    month: () => vidovArDay(year, around(month, 0, 12), date),
    year: () => vidovArDay(around(year, today.getFullYear(), yearsAhead + 1), month, date),
  }[unit]();
  return Math.max(stepped, vidovArDay(today.getFullYear(), today.getMonth(), today.getDate()));
}

export function stepValue(day: number, unit: DateUnit): string {
  const date = new Date(day);
  if (unit === "month") return monthNames[date.getMonth()] ?? "";
  return String(unit === "date" ? date.getDate() : date.getFullYear());
}

const weekdayNames = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

export function weekdayOf(day: number): string {
  return weekdayNames[new Date(day).getDay()] ?? "";
}
