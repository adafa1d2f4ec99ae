import { day } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { SecurityNotice } from "#net/api/pin-calls.ts";
import { putPin } from "./pending-pin.ts";

/** Each of these signs out all devices that don't have the new PIN. The others let those go on that are signed in. */
const changes = ["pin_changed", "device_blocked"];
const others = ["pin_recovered", "pin_reset_done"];
/** Earlier relays keep their notices for 90 days. */
const remembered = 80 * day;

/**
 * Once an older copy of the relay's files was put back, the account has its former PIN again: whoever the new one was to keep out could come in,
 * and its owner couldn't. So a device that has heard of the change tells the relay the PIN once more.
 */
export async function tellForgottenChange(app: AppState, notices: readonly SecurityNotice[]): Promise<void> {
  const { accountPin, clock, connection, devices, log, secureStore } = app;
  const { pinChangedAt, pinPending, pinVerifier } = secureStore;
  const last = notices.findLast(({ kind }) => [...changes, ...others].includes(kind));
  const told = last?.at ?? 0;
  const known = await pinChangedAt.read();
  if (told >= known) {
    const at = changes.includes(last?.kind ?? "") ? told : 0;
    return at === known ? undefined : pinChangedAt.keep(at);
  }
  const verifier = await pinVerifier.read();
  const isDropped = connection.toldByRelay - known > remembered;
  if (isDropped || !verifier || (await pinPending.read())) return;
  // The change also ends the passkeys of removed devices. These are back with the older copy, and have to go first.
  await devices.refreshDevices();
  await putPin(app, verifier);
  await pinChangedAt.keep(0);
  accountPin.pinSetAt = clock.now();
  log("security", "pin_told_again");
}
