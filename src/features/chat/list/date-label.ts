import { calendarDays, monthNames } from "#ui/language/time-labels.ts";

/** The day that one has scrolled to: "Today", "Yesterday", "March, 5, 26". */
export function floatingDateLabelFor(time: number, now: number): string {
  const days = calendarDays(time, now);
  if (days === 0) return "Today";
  if (days === 1) return "Yesterday";
  const date = new Date(time);
  const year = String(date.getFullYear() % 100).padStart(2, "0");
  return [monthNames[date.getMonth()], date.getDate(), year].join(", ");
}
