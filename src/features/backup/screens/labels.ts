import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { Lang } from "#ui/language/lang.ts";
import { calendarDays, months, plainClock } from "#ui/language/time-labels.ts";

export const weekdayNames = [
  "Monday",
  "Tuesday",
  "Wednesday",
  "Thursday",
  "Friday",
  "Saturday",
  "Sunday",
] as const;

const nearDays = new Map([
  [1, "yesterday"],
  [0, "today"],
  [-1, "tomorrow"],
]);

interface Here {
  clock: { now(): number };
  program: { lang: Lang };
}

/** When a backup was made, or will be: "7 min ago", "tomorrow 02:00", "5 Jan 09:30". */
export function backupWhen(time: number | undefined, { clock, program }: Here): string {
  if (time === undefined) return "never";
  const now = clock.now();
  const minutes = Math.floor((now - time) / minute);
  if (minutes >= 0 && minutes < 60) return minutes === 0 ? "just now" : `${minutes} min ago`;
  const date = new Date(time);
  const day =
    nearDays.get(calendarDays(time, now)) ??
    `${date.getDate()} ${program.lang.tx(months[date.getMonth()] as string)}`;
  return `${day} ${plainClock(time)}`;
}

/** Why the place with this id has no newer backup. */
export function lastTryFailed(app: AppState, placeId: string): string {
  const { err = "", lastTry } = app.backups.places.placeStatus.get(placeId) ?? {};
  return `Last try ${backupWhen(lastTry, app)}: ${err}`;
}

/** Of a device that has given up the words. */
export const notBackedUp = "This device does not keep your 12 words, so its chats are not backed up.";

/** "640 KB", "5.2 MB", "1.25 GB", and nothing for nothing. */
export function bytesLabel(bytes: number): string {
  if (bytes <= 0) return "";
  if (bytes < 2 ** 20) return `${Math.round(bytes / 2 ** 10)} KB`;
  return bytes < 2 ** 30 ? `${(bytes / 2 ** 20).toFixed(1)} MB` : `${(bytes / 2 ** 30).toFixed(2)} GB`;
}

/** What a place says whose backups are sealed for a PIN that isn't the account's any more. */
export function openOnlyHere({ accountPin }: AppState): string {
  return accountPin.accountPinSet
    ? "A new computer can’t open these backups. Your PIN was reset: enter the new one here, and a backup that opens is made."
    : // The relay has lost its data.
      "A new computer can’t open these backups. Choose your PIN again here, and a backup that opens is made.";
}

/** What a backup says that was made just now and opens only on this device; nothing where others open it. */
export function madeOnlyForHere({ accountPin, backups }: AppState): string | undefined {
  if (!backups.keys.openOnlyHere) return undefined;
  return accountPin.accountPinSet
    ? "Backed up, but a new computer can’t open it until you enter your new PIN here."
    : "Backed up, but a new computer can’t open it. Choose your PIN again here.";
}
