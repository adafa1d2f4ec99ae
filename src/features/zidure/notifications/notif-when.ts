/*
 * Sorts times into the headings of the list and words the time beside each entry. Both go by
 * calendar days, not by spans of 24 hours.
 */
import type { Lang } from "#ui/language/lang.ts";
import { calendarDays, clockTime, weekdays } from "#ui/language/time-labels.ts";

export type NotifWhen = "today" | "yesterday" | "week" | "earlier";

/** The headings of the list. */
export const whenTitles: Readonly<Record<NotifWhen, string>> = {
  today: "Today",
  yesterday: "Yesterday",
  week: "This Week",
  earlier: "Earlier",
};

export function notifWhen(at: number, now: number): NotifWhen {
  const days = calendarDays(at, now);
  // A time after `now`, as from a clock that runs ahead, also counts as today.
  if (days <= 0) return "today";
  if (days === 1) return "yesterday";
  return days < 7 ? "week" : "earlier";
}

/** What its heading doesn't say: the hour, the weekday or the date. */
export function notifTimeLabel(at: number, now: number, lang: Lang): string {
  const when = notifWhen(at, now);
  const date = new Date(at);
  // Months count from 0 in JavaScript, so 9 March gives 2 and is written as "9/3".
  if (when === "earlier") return `${date.getDate()}/${date.getMonth() + 1}`;
  return when === "week" ? lang.tx(weekdays[date.getDay()] as string) : clockTime(at, lang);
}
