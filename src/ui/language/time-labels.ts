/*
 * Turns millisecond timestamps into the labels that the interface shows, in the local time zone.
 * `calendarDays` decides between today, yesterday and older days, while `clockTime` and
 * `plainClock` supply the 12-hour and the 24-hour time to the longer forms. Callers pass `now` in
 * where a label is relative, so nothing here reads the clock. Functions that take a `lang` have
 * their words translated; the others give fixed English or bare numbers.
 */
import { day, hour } from "#core/durations.ts";
import type { Lang } from "./lang.ts";

/**
 * Indexed by `getDay()`, where 0 is Sunday, so the order must stay. Both lists of months follow
 * `getMonth()` in the same way, where 0 is January.
 */
export const weekdays = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"] as const;
export const months = [
  "Jan",
  "Feb",
  "Mar",
  "Apr",
  "May",
  "Jun",
  "Jul",
  "Aug",
  "Sep",
  "Oct",
  "Nov",
  "Dec",
] as const;
export const monthNames = [
  "January",
  "February",
  "March",
  "April",
  "May",
  "June",
  "July",
  "August",
  "September",
  "October",
  "November",
  "December",
] as const;

/** The time of a list row or a message. */
export function formatTime(time: number, now: number, lang: Lang): string {
  const date = new Date(time);
  const days = calendarDays(time, now);
  if (days === 0) return clockTime(time, lang);
  if (days === 1) return lang.tx("Yesterday");
  // Ends at 6 days, since at 7 the name would be today's own. On Friday 9 January, the 3rd is 6
  // days back and gives "Sat", while the 2nd gives "2/1". A day still to come counts as negative
  // and gets its weekday too.
  if (days < 7) return lang.tx(weekdays[date.getDay()] as string);
  return `${date.getDate()}/${date.getMonth() + 1}`;
}

/** In the footer of a message: "Today:6:12 PM", "05/03:9:07 AM". */
export function bubbleTime(time: number, now: number, lang: Lang): string {
  const clock = clockTime(time, lang);
  if (calendarDays(time, now) === 0) return lang.tx("Today:{0}", clock);
  const date = new Date(time);
  return `${[date.getDate(), date.getMonth() + 1].map(twoDigits).join("/")}:${clock}`;
}

/** When somebody was last here. One whose clock runs ahead was here just now. */
export function formatLastSeen(time: number, now: number, lang: Lang): string {
  const seen = Math.min(time, now);
  const date = new Date(seen);
  const ago = now - seen;
  const clock = clockTime(seen, lang);
  // Goes by the time elapsed, not by the date. At noon, 00:01 gives "12:01 AM", but 00:00 is a
  // full 12 hours back and gives "12 hours ago".
  if (ago < 12 * hour) return lang.tx(`last seen ${clock}`);
  if (ago < day) return lang.tx(`last seen ${Math.floor(ago / hour)} hours ago`);
  const month = lang.tx(months[date.getMonth()] as string);
  const thisYear = date.getFullYear() === new Date(now).getFullYear();
  const year = thisYear ? "" : ` ${date.getFullYear()}`;
  return lang.tx(`last seen ${date.getDate()} ${month}${year}, ${clock}`);
}

/** "3:07 PM" */
export function clockTime(time: number, lang: Lang): string {
  const date = new Date(time);
  const minutes = String(date.getMinutes()).padStart(2, "0");
  // Hours 0 and 12 both leave 0, which `|| 12` turns into 12; hour 13 gives 1.
  return `${date.getHours() % 12 || 12}:${minutes} ${lang.tx(date.getHours() < 12 ? "AM" : "PM")}`;
}

/**
 * How often midnight has passed between the two: 0 is today, 1 yesterday, -1 tomorrow. It is what every "today" and
 * "yesterday" goes by, whatever the hour and however long the days were.
 */
export function calendarDays(time: number, now: number): number {
  return (midnight(now) - midnight(time)) / day;
}

function midnight(time: number): number {
  const date = new Date(time);
  // The local date is read as if it were UTC, where each day has 24 hours. So the difference of
  // two results divides by `day` into a whole number, even across a clock change.
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
}

/** "5 Mar 2026" */
export function dayLabel(time: number, lang: Lang): string {
  const date = new Date(time);
  return `${date.getDate()} ${lang.tx(months[date.getMonth()] as string)} ${date.getFullYear()}`;
}

/** "5 March", and "5 March 2025" of another year. */
export function longDay(time: number, now: number, lang: Lang): string {
  const date = new Date(time);
  const year = date.getFullYear() === new Date(now).getFullYear() ? "" : ` ${date.getFullYear()}`;
  return `${date.getDate()} ${lang.tx(monthNames[date.getMonth()] as string)}${year}`;
}

/** "5/3/2026 09:07" */
export function plainWhen(time: number): string {
  return `${plainDay(time)} ${plainClock(time)}`;
}

/** "5 Mar, 09:07" */
export function webWhen(time: number | undefined, lang: Lang): string {
  if (time === undefined) return "—";
  const date = new Date(time);
  return `${date.getDate()} ${lang.tx(months[date.getMonth()] as string)}, ${plainClock(time)}`;
}

/** "at 09:07 on 5/3/2026", for sentences that say when something takes effect. */
export function whenSentence(time: number | undefined): string {
  return time === undefined ? "later" : `at ${plainClock(time)} on ${plainDay(time)}`;
}

function plainDay(time: number): string {
  const date = new Date(time);
  return `${date.getDate()}/${date.getMonth() + 1}/${date.getFullYear()}`;
}

/** "09:07" */
export function plainClock(time: number): string {
  const date = new Date(time);
  return [date.getHours(), date.getMinutes()].map(twoDigits).join(":");
}

/** "2026-03-05 09:07" */
export function sortableWhen(time: number): string {
  const date = new Date(time);
  // With the year first and the parts padded, labels with four-digit years sort by time when they
  // are sorted as text.
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(twoDigits).join("-");
  return `${day} ${plainClock(time)}`;
}

function twoDigits(part: number): string {
  // Pads but never cuts: 3 gives "03", and the year 2026 stays "2026".
  return String(part).padStart(2, "0");
}
