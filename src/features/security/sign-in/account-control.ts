import type { AppState } from "#core/hall.ts";
import { asText } from "#core/json.ts";
import { isRefusal, RelayException, RelayUnauthorized } from "#net/api/relay-errors.ts";
import { shortId } from "#platform/log-text.ts";
import type { NumberedNotice } from "../alerts/security-alerts.ts";
import { securityNoticeLine, securityNoticeTitle } from "../alerts/security-notice-words.ts";
import { isSettled, needsPerson } from "../alerts/security-notices.ts";
import { dropPending } from "../pin/account/pending-pin.ts";
import { appPin } from "../pin/app-pin.ts";
import { noSession, type RefusalSentence, unprovenDevice, whyNotDone } from "./account-control-sentence.ts";
import { signInShowing, type TypedPin } from "./sign-in.ts";

/** Asks the relay what has happened to the account, and what it knows of its PIN. */
export async function refreshAccountControl(app: AppState, why: string): Promise<void> {
  const { accountPin, appLock, log, relay, secureStore, settings, website } = app;
  if (!settings.connectedMode || !(await secureStore.token.read())) return;
  const { pinSetAt } = accountPin;
  try {
    const shareBefore = await accountPin.shareId();
    const { notices, pinSet, recoverySet, oldBackupsAt, shareId } = await relay.securityNotices();
    // The relay may have answered before it got the PIN that was chosen here meanwhile.
    await accountPin.notePinSet(pinSet || accountPin.pinSetAt !== pinSetAt);
    app.aside("velmura_code_fail", website.loadVelmuraCode());
    accountPin.pinRecoverySet = recoverySet;
    await accountPin.noteOldBackups(oldBackupsAt);
    await accountPin.compareShare(pinSet ? shareId : "", shareBefore);
    if (pinSet) app.aside("pin_again_fail", accountPin.tellForgottenChange(notices));
    const pending = await secureStore.pinPending.read();
    if (pending) app.aside("pending_pin_fail", accountPin.sendPendingPin(pending));
    void app.recovery.passkey.sendPinRecovery();
    const knownHere = (await secureStore.pinVerifier.read()) !== undefined;
    const isSetUp = accountPin.accountPinSet && knownHere && appLock.hasAppPin && appLock.pinDigits === 6;
    accountPin.pinSetupDue = !isSetUp || accountPin.shareOutdated;
    if (accountPin.isRefused) accountPin.pinSetupDeferred = false;
    accountPin.accountNotices = notices.filter((notice): notice is NumberedNotice => notice.id !== undefined);
    await takeFresh(app);
    log("security", "ac_refresh", { why, pin: accountPin.accountPinSet, n: notices.length });
    app.changed();
  } catch (error) {
    if (!app.ended.aborted) log("security", "ac_refresh_fail", { why, e: (error as Error).name });
  }
}

async function takeFresh(app: AppState): Promise<void> {
  const { accountPin, clock, devices, notices, secureStore, securityAlerts } = app;
  // The relay tells of a change before the device that made it has noted that it was its own.
  await accountPin.changesDone();
  const all = accountPin.accountNotices;
  securityAlerts.settle((alert) => isSettled(alert, all));
  const cursor = await secureStore.noticeCursor.read();
  const fresh = all.filter(({ id }) => id > (cursor ?? 0));
  if (cursor !== undefined && fresh.length === 0) return;
  // Without a cursor this is the first fetch. Of what happened before this device joined, only a reset of the PIN or a move to new words
  // that still runs raises an alert: whoever has begun it would have the account within a week.
  const lastMove = all.findLast(({ kind }) => kind === "rotation_done")?.id ?? 0;
  const isNews = ({ id, kind }: NumberedNotice) =>
    cursor !== undefined || kind === "pin_reset_started" || (kind === "rotation_requested" && id > lastMove);
  const here = { deviceId: devices.deviceId, changedAt: accountPin.changedHereAt, now: clock.now() };
  const alarming = fresh.filter(
    (notice) => isNews(notice) && needsPerson(notice, here) && !isSettled(notice, all),
  );
  const [lead] = alarming;
  if (lead) {
    await securityAlerts.raise(alarming);
    const device = devices.listedName(asText(lead.detail.device_id));
    notices.notifySecurity(securityNoticeTitle(lead), securityNoticeLine(lead, device));
  }
  await devices.noteRemovals(fresh);
  await secureStore.noticeCursor.keep(Math.max(cursor ?? 0, ...fresh.map(({ id }) => id)));
  if (fresh.some(({ kind }) => kind.startsWith("device_"))) {
    app.aside("devices_refresh_fail", devices.refreshDevices());
  }
}

/** Makes a change at the relay for which this device has to prove itself. Gives why it didn't work. */
export async function controlAccount(
  app: AppState,
  change: () => Promise<void>,
  sentenceFor?: RefusalSentence,
): Promise<string | undefined> {
  const { devices, quiet, secureStore } = app;
  if (quiet.decoyActive) return undefined;
  if (!(await secureStore.token.read())) return noSession;
  try {
    if (!(await devices.deviceToken())) return unprovenDevice;
    await change();
  } catch (error) {
    return whyNotDone(error, sentenceFor);
  }
  app.changed();
  return undefined;
}

/** Turns a device away that isn't the user's, and changes the PIN that it may know. Gives why it didn't work. */
export async function notMe(
  app: AppState,
  deviceId: string,
  pin: string,
  newPin: string,
): Promise<string | undefined> {
  const { accountPin, appLock, clock, devices, connection, log, newWords, quiet, securityAlerts, website } =
    app;
  if (quiet.decoyActive) return undefined;
  const refusal = appPin.validate(newPin);
  if (refusal) return refusal;
  if (await appLock.duressCollides(newPin)) return appPin.tooEasy;
  const newVerifier = await accountPin.newVerifierFor(newPin);
  if (!newVerifier) return accountPin.noIdentity;
  const lockRecord = await appLock.recordOf(newPin);
  const taken = () => appLock.takeRecord(lockRecord);
  const change = async () => {
    const verifier = (await accountPin.verifierFor(pin)) ?? "";
    // What comes of it has to be kept here, so nothing is sent that the disk has no room for.
    await noteBefore(app, newPin, newVerifier, lockRecord);
    await turnAway(app, deviceId, verifier, { pin: newVerifier, taken });
  };
  const problem = await controlAccount(app, () =>
    change().catch((error: Error) => {
      log("security", "not_me_fail", { e: error instanceof RelayException ? error.message : error.name });
      throw error;
    }),
  );
  if (problem) return problem;
  accountPin.pinSetAt = clock.now();
  app.aside("npk_unsaved", app.sealing.renewPreviewKey());
  app.aside("pin_typed_unsaved", appLock.pinTyped());
  accountPin.pinWaits = false;
  // The relay has also cancelled a reset of the PIN. Alerts about anything else still want their answer.
  securityAlerts.settle(({ kind, detail }) => detail.device_id === deviceId || kind === "pin_reset_started");
  log("security", "not_me", { id: shortId(deviceId) });
  await newWords.notePinTaken(newVerifier);
  await app.backups.run.afterBackupShareChanged("not_me");
  app.changed();
  // The relay has ended what was signed in with the old tokens.
  connection.disconnect();
  app.aside("connect_fail", connection.connectChannel());
  app.aside("devices_refresh_fail", devices.refreshDevices());
  app.aside("web_after_fail", website.webAfterSecurityChange("not_me"));
  return undefined;
}

/** A record whose verifier isn't pending counts for nothing. */
async function noteBefore(
  { newWords, secureStore }: AppState,
  pin: string,
  verifier: string,
  lockRecord: string,
): Promise<void> {
  const records = await secureStore.pinPendingLock.read();
  await newWords.preparePin(verifier, pin);
  await secureStore.pinPendingLock.save(new Map([...records, [verifier, lockRecord]]));
}

async function turnAway(app: AppState, deviceId: string, pin: string, next: TypedPin): Promise<void> {
  const { accountPin, devices, lost, newWords, relay, relayAccountId, secureStore } = app;
  const account = relayAccountId ?? (await secureStore.accountId.read()) ?? "";
  const proofs = await lost.lostProofs();
  const moved = await newWords.pinWithNewWords(next.pin);
  try {
    const { token, deviceToken, shares } = await relay.notMe({
      deviceId,
      pin,
      newPin: next.pin,
      moved,
      proofs,
    });
    await next.taken();
    await secureStore.saveAccount(account, token);
    await devices.keepDeviceToken(deviceToken);
    await accountPin.keepVerifier(next.pin);
    await secureStore.savePinShare(shares.share, shares.former);
  } catch (error) {
    // The relay may have done it at this try or at an earlier one, and its answer got lost.
    const isRefused = error instanceof RelayException && !(error instanceof RelayUnauthorized);
    if (isRefused || !(await comeBackWith(app, next))) throw error;
  }
  // A pending change of the PIN is outdated now.
  await dropPending(app);
}

/**
 * After "Not me" without an answer: if the relay has done it, this device's tokens have ended too, and the new PIN lets it in. Gives
 * whether that is so.
 */
async function comeBackWith(app: AppState, next: TypedPin): Promise<boolean> {
  const { accounts, relay } = app;
  try {
    const answer = await relay.me().catch((reason: unknown) => reason);
    const identity = await accounts.storedIdentity();
    if (!isRefusal(answer) || !identity) return false;
    await signInShowing(app, identity, next);
    return true;
  } catch (error) {
    app.log("security", "not_me_unsure", { e: (error as Error).name });
    return false;
  }
}
