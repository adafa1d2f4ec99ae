import type { Device } from "./platform.ts";

/** The country that the device is set to, such as "IN"; nothing when its language names none. */
export function countryOf({ language }: Pick<Device, "language">): string | undefined {
  // On some Linux computers the browser's language is "en-US@posix", or "C" where none was chosen.
  return language === "C" ? undefined : new Intl.Locale(language.replace(/@.*/, "")).region;
}
