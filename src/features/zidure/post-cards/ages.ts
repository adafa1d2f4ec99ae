import { day, hour, minute } from "#core/durations.ts";
import type { Lang } from "#ui/language/lang.ts";
import { formatTime } from "#ui/language/time-labels.ts";

/** How old a post is: "now", "5m", "3h", "6d", and then its date. */
export function v4Ago(at: number, now: number, lang: Lang): string {
  const age = now - at;
  if (age < minute) return lang.tx("now");
  if (age < hour) return `${Math.floor(age / minute)}m`;
  if (age < day) return `${Math.floor(age / hour)}h`;
  if (age < 7 * day) return `${Math.floor(age / day)}d`;
  return formatTime(at, now, lang);
}
