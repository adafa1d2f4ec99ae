/*
 * Answers the requests of devices that want to join the account, and switches on or off whether
 * they need approval. Both changes run inside `accountPin.controlAccount` and reach the relay
 * through `insist`, and both functions give a text when something went wrong. If an answered
 * request turns out to be gone, the relay's security notices are read to find out what was
 * decided.
 */
import type { AppState } from "#core/hall.ts";
import { readTime } from "#core/json.ts";
import { insist } from "#net/api/insist.ts";
import { RelayDeviceRequestGone } from "#net/api/relay-errors.ts";

/** Lets a waiting device in, or turns it away. Gives why it didn't work. */
export async function answerDeviceRequest(
  app: AppState,
  request: string,
  approve: boolean,
): Promise<string | undefined> {
  const { accountPin, devices, log, relay, securityAlerts } = app;
  let gone = false;
  let wasAskedAgain = false;
  // `insist` says whether this is a repeat. That is kept, since a request that is gone on a repeat
  // may have been settled by the first try.
  const answer = (again: boolean) => {
    wasAskedAgain = again;
    return relay.answerDeviceRequest(request, approve);
  };
  // Clears the request from the list and from the alerts. The refresh of the devices isn't waited
  // for.
  const settle = () => {
    devices.deviceRequests = devices.deviceRequests.filter((one) => one.request !== request);
    securityAlerts.settle(({ kind, detail }) => kind === "device_requested" && detail.request === request);
    void devices.refreshDevices();
  };
  const problem = await accountPin.controlAccount(async () => {
    try {
      await insist(answer);
    } catch (error) {
      gone = error instanceof RelayDeviceRequestGone;
      // A request that is gone can't be answered any more, so it is cleared here too. The error
      // still goes on, so that `controlAccount` can give the problem.
      if (gone) settle();
      throw error;
    }
    settle();
    log("security", approve ? "device_approved" : "device_denied");
  });
  const wasLetIn = gone ? await wasDeviceLetIn(app, request) : undefined;
  if (wasLetIn === undefined) return problem;
  // The first try has done it, and only the answer got lost.
  if (wasAskedAgain && wasLetIn === approve) return undefined;
  return wasLetIn
    ? "That request was already answered: the device was let in."
    : "That request was already answered: the device was turned away.";
}

/** What was decided; nothing when that can't be told. */
async function wasDeviceLetIn(
  { connection, relay }: AppState,
  request: string,
): Promise<boolean | undefined> {
  const answer = await relay.securityNotices().catch(() => undefined);
  const asked = answer?.notices.find(({ detail }) => detail.request === request);
  if (!asked) return undefined;
  const { device_id: device, until } = asked.detail;
  // A denial counts if it names the same device and came later. With the request at id 7, a denial
  // with id 9 counts and one with id 5 belongs to something earlier.
  const denied = answer?.notices.some(
    ({ kind, id = 0, detail }) =>
      kind === "device_request_denied" && detail.device_id === device && id > (asked.id ?? 0),
  );
  if (denied) return false;
  // Without a denial, the device counts as let in while the relay's time is before `until`. After
  // that, or with no readable `until`, the result is undefined, as the request may simply have run
  // out.
  return connection.toldByRelay < (readTime(until) ?? 0) || undefined;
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
    // Worked out once, outside `insist`, so that repeats send the same verifier.
    const verifier = pin === undefined ? undefined : await accountPin.verifierFor(pin);
    devices.deviceApproval = await insist(() => relay.setDeviceApproval(on, verifier));
    if (pin !== undefined) app.aside("pin_typed_unsaved", appLock.pinTyped());
    accountPin.approvalChangedHereAt = clock.now();
    log("security", on ? "approval_on" : "approval_off");
  });
}
