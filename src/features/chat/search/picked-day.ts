/** A day of the calendar; January is 1. */
export interface PickedDay {
  year: number;
  month: number;
  day: number;
}

/** Nobody has written a message before. */
const firstYear = 2026;

export function dayOf(time: number): PickedDay {
  const date = new Date(time);
  return { year: date.getFullYear(), month: date.getMonth() + 1, day: date.getDate() };
}

export function midnightOf({ year, month, day }: PickedDay): number {
  return new Date(year, month - 1, day).getTime();
}

/** What each of its parts may be changed to. */
export function optionsFor(picked: PickedDay, today: PickedDay): Record<keyof PickedDay, number[]> {
  return {
    year: range(Math.min(firstYear, today.year), today.year),
    month: range(1, 12),
    day: range(1, daysIn(picked)),
  };
}

/** Changes a part of the picked day. A day that the month doesn't have becomes its last. */
export function withPart(picked: PickedDay, part: keyof PickedDay, value: number): PickedDay {
  const next = { ...picked, [part]: value };
  return { ...next, day: Math.min(next.day, daysIn(next)) };
}

function daysIn({ year, month }: PickedDay): number {
  return new Date(year, month, 0).getDate();
}

function range(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}
