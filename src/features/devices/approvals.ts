import type { AppState } from "#core/hall.ts";
import { RelayDeviceRequestGone } from "#net/api/relay-errors.ts";

/** Lets a waiting device in, or turns it away. Gives why it didn't work. */
export function answerDeviceRequest(
  app: AppState,
  request: string,
  approve: boolean,
): Promise<string | undefined> {
  const { accountPin, devices, log, relay, securityAlerts } = app;
  return accountPin.controlAccount(async () => {
    try {
      await relay.answerDeviceRequest(request, approve);
    } catch (error) {
      if (error instanceof RelayDeviceRequestGone) void devices.refreshDevices();
      throw error;
    }
    devices.deviceRequests = devices.deviceRequests.filter((one) => one.request !== request);
    securityAlerts.settle(({ kind, detail }) => kind === "device_requested" && detail.request === request);
    log("security", approve ? "device_approved" : "device_denied");
    void devices.refreshDevices();
  });
}

/** Switching it off takes the account's PIN, where there is one. Gives why it didn't work. */
export async function setDeviceApproval(
  app: AppState,
  on: boolean,
  pin: string | undefined,
): Promise<string | undefined> {
  const { accountPin, appLock, clock, devices, log, relay } = app;
  if (!on && accountPin.accountPinSet && pin === undefined) return "Enter your Velmura PIN.";
  return accountPin.controlAccount(async () => {
    const verifier = pin === undefined ? undefined : await accountPin.verifierFor(pin);
    devices.deviceApproval = await relay.setDeviceApproval(on, verifier);
    if (pin !== undefined) app.aside("pin_typed_unsaved", appLock.pinTyped());
    accountPin.approvalChangedHereAt = clock.now();
    log("security", on ? "approval_on" : "approval_off");
  });
}
