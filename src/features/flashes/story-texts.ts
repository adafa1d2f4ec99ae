/*
 * Words the age or the time of a Flash, as a fixed phrase or as a template with its value. The two
 * ages go by elapsed time, the past time by calendar days.
 */
import { minute } from "#core/durations.ts";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { calendarDays, plainClock, plainWhen } from "#ui/language/time-labels.ts";

/** "5m ago", in the viewer. */
export function shortAge(time: number, now: number): Words {
  const minutes = Math.trunc((now - time) / minute);
  if (minutes <= 0) return "Just now";
  return minutes < 60 ? ["{0}m ago", minutes] : ["{0}h ago", Math.trunc(minutes / 60)];
}

/** "5 min ago", in the list of authors. */
export function longAge(time: number, now: number): Words {
  // Cut down, never rounded up: 119,999 ms is 1 minute. A time ahead of now gives zero or less and
  // so reads as "Just now".
  const minutes = Math.trunc((now - time) / minute);
  const hours = Math.trunc(minutes / 60);
  if (minutes <= 0) return "Just now";
  if (minutes < 60) return ["{0} min ago", minutes];
  return hours < 24 ? ["{0} h ago", hours] : "Yesterday";
}

/** When a past one was posted: "09:05", "Yesterday 21:40", "3/2/2026 07:00". */
export function postedWhen(time: number, now: number): Words {
  const days = calendarDays(time, now);
  if (days === 0) return verbatim(plainClock(time));
  return days === 1 ? ["Yesterday {0}", plainClock(time)] : verbatim(plainWhen(time));
}
