/*
 * Splits a list of items into groups by calendar period or by chat, and words the headings of the
 * periods. One table pairs each period with a function that finds its first moment and one that
 * labels it, so groups and headings share the same edges. That first moment in milliseconds, or
 * the chat's id, identifies the group. The edges follow the local time zone.
 */
import type { DataItem } from "#records/cards/data-item.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Lang } from "#ui/language/lang.ts";
import { calendarDays, monthNames } from "#ui/language/time-labels.ts";

/**
 * The keys become the sort type below, and `satisfies` checks the icon names without widening
 * those keys.
 */
export const hubSorts = {
  date: { label: "By Date", icon: "event" },
  week: { label: "By Week", icon: "calendarViewWeek" },
  month: { label: "By Month", icon: "calendarMonth" },
  year: { label: "By Year", icon: "calendarToday" },
  handle: { label: "By :Handles", icon: "alternateEmail" },
} as const satisfies Record<string, { label: string; icon: IconName }>;

export type HubSort = keyof typeof hubSorts;
export type Period = Exclude<HubSort, "handle">;

export interface DataGroup {
  /** The id of a chat, or the time at which a period begins. */
  readonly groupId: string | number;
  readonly entries: DataItem[];
}

const periods: Record<
  Period,
  { start(date: Date): Date; label(start: Date, now: number, lang: Lang): string }
> = {
  date: { start: (date) => dayStart(date), label: dayLabel },
  week: { start: weekStart, label: weekLabel },
  month: {
    start: (date) => new Date(date.getFullYear(), date.getMonth()),
    label: (start, _, lang) => `${monthOf(start, lang)} ${start.getFullYear()}`,
  },
  year: { start: (date) => new Date(date.getFullYear(), 0), label: (start) => `${start.getFullYear()}` },
};

/** Takes them the newest first, and gives the groups in the order of their newest items. */
export function groupsOf(items: readonly DataItem[], sort: HubSort): DataGroup[] {
  const groups = new Map<DataGroup["groupId"], DataGroup>();
  // No finite time reaches Infinity, so the first item sets a start. Only this lower bound is
  // tested, so an item newer than the one before it could land in too early a period.
  let start = Infinity;
  for (const item of items) {
    // Dates are slow, so one is made only where an earlier period begins.
    if (sort !== "handle" && !(item.ts >= start)) start = periods[sort].start(new Date(item.ts)).getTime();
    const groupId = sort === "handle" ? item.chat : start;
    const group = groups.get(groupId);
    if (group) group.entries.push(item);
    else groups.set(groupId, { groupId, entries: [item] });
  }
  // A Map keeps the order of insertion, and the first item met in a group is its newest.
  return [...groups.values()];
}

/** The heading of the period in which a time lies. */
export function periodLabel(period: Period, time: number, now: number, lang: Lang): string {
  const { label, start } = periods[period];
  // The start is worked out again here, so the time may lie anywhere in the period.
  return label(start(new Date(time)), now, lang);
}

/**
 * A day below 1 rolls into the month before: March 2, 2025 with 6 days back gives February 24.
 */
function dayStart(date: Date, daysBack = 0): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - daysBack);
}

/** Weeks begin on Monday. */
export function weekStart(date: Date): Date {
  // Sunday is 0 in getDay and goes back 6 days, Monday goes back 0 and Wednesday 2.
  return dayStart(date, (date.getDay() + 6) % 7);
}

function dayLabel(day: Date, now: number, lang: Lang): string {
  const ago = calendarDays(day.getTime(), now);
  if (ago === 0) return lang.tx("Today");
  return ago === 1 ? lang.tx("Yesterday") : longDate(day, lang);
}

function weekLabel(monday: Date, now: number, lang: Lang): string {
  // Both sides are Mondays, so the week before this one is 7 days ago.
  const ago = calendarDays(monday.getTime(), weekStart(new Date(now)).getTime());
  if (ago === 0) return lang.tx("This week");
  return ago === 7 ? lang.tx("Last week") : lang.tx("Week of {0}", longDate(monday, lang));
}

function longDate(date: Date, lang: Lang): string {
  return `${monthOf(date, lang)} ${date.getDate()}, ${date.getFullYear()}`;
}

function monthOf(date: Date, lang: Lang): string {
  return lang.tx(monthNames[date.getMonth()] ?? "");
}
