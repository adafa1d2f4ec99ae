import type { AppState } from "#core/hall.ts";

/** What a device says that was let in without the words, wherever they are needed. */
export const withoutWords =
  "This device does not keep your 12 words, so it cannot do this. Do it on a device that has them.";

/** Why no words are stored here. */
export function whyNoWords({ accountPin, devices }: AppState): string {
  return devices.linkedWithoutWords ? withoutWords : accountPin.noIdentity;
}
