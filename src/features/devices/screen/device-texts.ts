import { readTime } from "#core/json.ts";
import type { DeviceRequest, OwnDevice } from "#net/api/device-calls.ts";
import type { Lang, Words } from "#ui/language/lang.ts";
import { plainWhen } from "#ui/language/time-labels.ts";
import type { Devices } from "../devices.ts";

export interface DeviceWarning {
  title: string;
  text: Words;
  /** The user may type them here instead. */
  needsWords?: true;
}

/** In place of a list, until the relay has told of any in this run. */
export const devicesUnknown = "Your devices show here once Velmura is connected.";

/** For a linked device whose certificate has run out. */
export const notLinkedNow =
  "Open Velmura on a device that keeps your 12 words now, or type them here: this device is not linked until then.";

/** For so many days before its certificate runs out, a linked device asks for a new one. */
const warningDays = 7;

export function deviceTimes({ added_at, last_seen_at }: OwnDevice, lang: Lang): string {
  return [...timed(lang, "Joined {0}", added_at), ...timed(lang, "last seen {0}", last_seen_at)].join(" · ");
}

export function requestLine({ at, device_id = "", until }: DeviceRequest, lang: Lang): string {
  const times = [...timed(lang, "asked {0}", at), ...timed(lang, "joins by itself {0}", until)];
  return [lang.tx("id {0}", device_id), ...times].join(" · ");
}

/** What the user has to see to, or should know. */
export function deviceWarnings({
  certDaysLeft,
  removalUnfinished,
  replacedDevices: { length: replaced },
}: Pick<Devices, "certDaysLeft" | "removalUnfinished" | "replacedDevices">): DeviceWarning[] {
  const warnings: DeviceWarning[] = [];
  if (removalUnfinished) {
    warnings.push({
      title: "Finish removing on another device",
      text: "A device was removed from your account. Open Velmura on a device that keeps your 12 words, or type them here, to shut it out for good.",
      needsWords: true,
    });
  }
  const renewal = renewalWarning(certDaysLeft);
  if (renewal) warnings.push(renewal);
  if (replaced > 0) {
    warnings.push({
      title: replaced === 1 ? "An older device was signed out" : `${replaced} older devices were signed out`,
      text: "This device needed a slot, so the one used longest ago gave up its place. If that was a device you still use, open Velmura on it and it will register again.",
    });
  }
  return warnings;
}

/** Once the certificate has run out, friends hear nothing of this device, nor it of them. */
export function renewalWarning(daysLeft: number | undefined): DeviceWarning | undefined {
  if (daysLeft === undefined || daysLeft > warningDays) return undefined;
  return { title: "Keep this device linked", text: renewalText(daysLeft), needsWords: true };
}

function renewalText(days: number): Words {
  if (days < 1) return notLinkedNow;
  return [
    "Open Velmura on a device that keeps your 12 words within {0} days, or type them here. Otherwise, this device stops being linked.",
    days,
  ];
}

/** Nothing for a time that can't be read. */
function timed(lang: Lang, text: string, time: string | undefined): string[] {
  const at = readTime(time);
  return at === undefined ? [] : [lang.tx(text, plainWhen(at))];
}
