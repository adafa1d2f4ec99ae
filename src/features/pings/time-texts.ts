import { minute } from "#core/durations.ts";
import { type Period, periodLabel, weekStart } from "#features/media/data/grouping.ts";
import type { Lang } from "#ui/language/lang.ts";
import { calendarDays, clockTime, months, weekdays } from "#ui/language/time-labels.ts";

/** By how many days ago they are. */
const nearDays = new Map([
  [-1, "Tomorrow"],
  [0, "Today"],
  [1, "Yesterday"],
]);

/** The heading of a group. It is that of the other sections of the Data tab, which never look ahead. */
export function pingPeriodLabel(period: Period, at: number, now: number, lang: Lang): string {
  const monday = (time: number) => weekStart(new Date(time)).getTime();
  if (period === "date" && calendarDays(at, now) === -1) return lang.tx("Tomorrow");
  if (period === "week" && calendarDays(monday(at), monday(now)) === -7) return lang.tx("Next week");
  return periodLabel(period, at, now, lang);
}

/** "Tomorrow, 9:00 AM", "Fri 5 Mar 2027, 6:30 PM" */
export function pingWhen(at: number, now: number, lang: Lang): string {
  const near = nearDays.get(calendarDays(at, now));
  return `${near ? lang.tx(near) : farDay(new Date(at), new Date(now), lang)}, ${clockTime(at, lang)}`;
}

function farDay(date: Date, today: Date, lang: Lang): string {
  const day = `${lang.tx(weekdays[date.getDay()] ?? "")} ${date.getDate()} ${lang.tx(months[date.getMonth()] ?? "")}`;
  return date.getFullYear() === today.getFullYear() ? day : `${day} ${date.getFullYear()}`;
}

/** "in 5 min", "in 2 days", "Due" */
export function pingDistance(at: number, now: number, lang: Lang): string {
  if (at - now < 1000) return lang.tx("Due");
  const minutes = Math.floor((at - now) / minute);
  if (minutes < 60) return lang.tx("in {0} min", Math.max(1, minutes));
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return lang.tx("in {0} h", hours);
  const days = Math.round(hours / 24);
  return days === 1 ? lang.tx("in 1 day") : lang.tx("in {0} days", days);
}
