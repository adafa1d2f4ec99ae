import type { AppState } from "#core/hall.ts";
import { quotedName, shownName } from "#records/shown-name.ts";

/** What a device is called where nobody knows better. */
export const otherDevice = "your other device";

/** What the account's list calls a device. What that device says of itself beside it could be anything. */
export function listedName({ devices }: AppState, device: string): string {
  return shownName(devices.ownDevices.find(({ device_id }) => device_id === device)?.label) || otherDevice;
}

/** The same in a sentence that has "your" already. */
export function afterYour(label: string): string {
  return label === otherDevice ? "other device" : (quotedName(label) ?? "other device");
}
