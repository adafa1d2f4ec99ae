import type { AppState } from "#core/hall.ts";
import { lostCode, lostProof } from "#crypto/identity/identity-codes.ts";
import type { SecurityNotice } from "#net/api/pin-calls.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { shortId } from "#platform/log-text.ts";
import { appPin } from "../pin/app-pin.ts";
import { accountControlSentence, unprovenDevice } from "./account-control-sentence.ts";
import { securityNoticeLine, securityNoticeTitle } from "./security-notice-words.ts";
import { needsPerson } from "./security-notices.ts";

export type NumberedNotice = SecurityNotice & { id: number };

/** Asks the relay what has happened to the account, and what it knows of its PIN. */
export async function refreshAccountControl(app: AppState, why: string): Promise<void> {
  const { accountPin, appLock, log, quiet, relay, secureStore, settings, website } = app;
  if (quiet.decoyActive || !settings.connectedMode || !(await secureStore.token.read())) return;
  try {
    const { notices, pinSet, recoverySet, oldBackupsAt } = await relay.securityNotices();
    accountPin.accountPinSet = pinSet;
    app.aside("velmura_code_fail", website.loadVelmuraCode());
    accountPin.pinRecoverySet = recoverySet;
    accountPin.oldBackupsAt = oldBackupsAt;
    const pending = await secureStore.pinPending.read();
    if (pending) app.aside("pending_pin_fail", accountPin.sendPendingPin(pending));
    const knownHere = (await secureStore.pinVerifier.read()) !== undefined;
    accountPin.pinSetupDue = !(pinSet && knownHere && appLock.hasAppPin && appLock.pinDigits === 6);
    accountPin.accountNotices = notices.filter((notice): notice is NumberedNotice => notice.id !== undefined);
    await takeFresh(app);
    log("security", "ac_refresh", { why, pin: pinSet, n: notices.length });
    app.changed();
  } catch (error) {
    if (!app.ended.aborted) log("security", "ac_refresh_fail", { why, e: (error as Error).name });
  }
}

async function takeFresh(app: AppState): Promise<void> {
  const { accountPin, clock, devices, notices, secureStore } = app;
  const cursor = await secureStore.noticeCursor.read();
  const fresh = accountPin.accountNotices.filter(({ id }) => id > (cursor ?? 0));
  if (cursor !== undefined && fresh.length === 0) return;
  // Without a cursor this is the first fetch, and notices from before this device joined raise no alert.
  if (cursor !== undefined) {
    const here = { deviceId: devices.deviceId, changedAt: accountPin.changedHereAt, now: clock.now() };
    const alarming = fresh.filter((notice) => needsPerson(notice, here));
    const [lead] = alarming;
    accountPin.raise(alarming);
    if (lead) notices.notifySecurity(securityNoticeTitle(lead), securityNoticeLine(lead));
  }
  await secureStore.noticeCursor.save(Math.max(cursor ?? 0, ...fresh.map(({ id }) => id)));
  if (fresh.some(({ kind }) => kind.startsWith("device_"))) {
    app.aside("devices_refresh_fail", devices.refreshDevices());
  }
}

/** Turns a device away that isn't the user's, and changes the PIN that it may know. Gives why it didn't work. */
export async function notMe(
  app: AppState,
  deviceId: string,
  pin: string,
  newPin: string,
): Promise<string | undefined> {
  const { accountPin, appLock, clock, devices, connection, log, quiet, secureStore, website } = app;
  if (quiet.decoyActive) return undefined;
  const refusal = appPin.validate(newPin);
  if (refusal) return refusal;
  if (await appLock.duressCollides(newPin)) return appPin.tooEasy;
  if (!(await secureStore.token.read())) {
    return "This device holds no account session, so the relay cannot be asked.";
  }
  const verifier = await accountPin.verifierFor(pin);
  const newVerifier = await accountPin.newVerifierFor(newPin);
  if (!verifier || !newVerifier) return accountPin.noIdentity;
  try {
    if (!(await devices.deviceToken())) return unprovenDevice;
    await turnAway(app, deviceId, verifier, newVerifier);
  } catch (error) {
    const known = error instanceof RelayException;
    log("security", "not_me_fail", { e: known ? error.message : (error as Error).name });
    if (!known) return "The relay could not be reached. Try again when you are online.";
    return accountControlSentence(error) ?? "The relay could not do that just now. Try again in a moment.";
  }
  accountPin.pinSetAt = clock.now();
  await accountPin.keepHere(newPin);
  accountPin.securityAlert = undefined;
  log("security", "not_me", { id: shortId(deviceId) });
  app.changed();
  // The relay has ended what was signed in with the old tokens.
  connection.disconnect();
  app.aside("connect_fail", connection.connectChannel());
  app.aside("devices_refresh_fail", devices.refreshDevices());
  app.aside("web_after_fail", website.webAfterSecurityChange("not_me"));
  return undefined;
}

async function turnAway(app: AppState, deviceId: string, pin: string, newPin: string): Promise<void> {
  const { accounts, devices, relay, relayAccountId, secureStore } = app;
  const account = relayAccountId ?? (await secureStore.accountId.read()) ?? "";
  const identity = await accounts.storedIdentity();
  const proof = identity && relayAccountId && lostProof(lostCode(identity), relayAccountId);
  const { token, deviceToken, share } = await relay.notMe({
    ...{ deviceId, pin, newPin },
    ...(proof && { proof }),
  });
  await secureStore.saveAccount(account, token);
  await devices.keepDeviceToken(deviceToken);
  await secureStore.pinVerifier.save(newPin);
  await secureStore.pinShare.save(share);
  // A pending change of the PIN is outdated now.
  await secureStore.pinPending.remove();
}
