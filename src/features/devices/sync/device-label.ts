import type { AppState } from "#core/hall.ts";
import { quotedName, shownName } from "#records/shown-name.ts";
import type { Slot } from "#ui/language/lang.ts";

/** What a device is called where nobody knows better. */
export const otherDevice = "your other device";

/** What the account's list calls a device. What that device says of itself beside it could be anything. */
export function listedName({ devices }: AppState, device: string): string {
  return shownName(devices.ownDevices.find(({ device_id }) => device_id === device)?.label) || otherDevice;
}

/** For a sentence. Only the word that stands in for a name is translated. */
export function deviceInSentence(label: string): Slot {
  return label === otherDevice ? [otherDevice] : label;
}

/** The same where the sentence has "your" already. */
export function afterYour(label: string): Slot {
  return (label !== otherDevice && quotedName(label)) || ["other device"];
}
