import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { RelayDeviceTooNew, RelayPinWrong } from "#net/api/pin-errors.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { accountControlSentence, unprovenDevice } from "../../sign-in/account-control-sentence.ts";
import { appPin } from "../app-pin.ts";

/** Why a PIN was refused. A "mistake" is mended by typing another one; a "failure" isn't the user's doing. */
export interface PinRefusal {
  text: string;
  kind: "mistake" | "failure";
}

const mistake = (text: string): PinRefusal => ({ text, kind: "mistake" });
const failure = (text: string): PinRefusal => ({ text, kind: "failure" });

const noAnswer = "The relay could not be reached. Try again when you are online.";
const keysOnTheirWay =
  "Your account has moved to new recovery words, and this device still waits for its new keys. Open Velmura on the device that asked for the move, then try again.";

/** Chooses or changes the PIN. Gives why it didn't work. */
export async function setVelmuraPin(app: AppState, pin: string): Promise<PinRefusal | undefined> {
  const { accountPin, appLock, clock, devices, log, quiet, secureStore, settings, website } = app;
  const refusal = appPin.validate(pin);
  if (refusal) return mistake(refusal);
  if (quiet.decoyActive) {
    await appLock.setAppPin(pin);
    return undefined;
  }
  if (!settings.connectedMode || !(await secureStore.token.read())) {
    return failure(
      "Your Velmura PIN is kept with your account, so this needs a connection. Try again when you are online.",
    );
  }
  const verifier = await accountPin.newVerifierFor(pin);
  if (!verifier) return failure(accountPin.noIdentity);
  if (await appLock.duressCollides(pin)) return mistake(appPin.tooEasy);

  const first = !accountPin.accountPinSet;
  let queued = false;
  try {
    if (!(await devices.deviceToken())) return failure(unprovenDevice);
    if (await hasOldKeys(app)) return failure(keysOnTheirWay);
    await put(app, verifier);
  } catch (error) {
    queued = error instanceof RelayDeviceTooNew && (await queue(app, verifier, error.settlesIn));
    if (!queued) return failure(notSet(app, error));
  }
  const unfit = await accountPin.keepHere(pin);
  if (unfit) return mistake(unfit);
  accountPin.accountPinSet = true;
  accountPin.pinSetupDue = false;
  accountPin.pinMustChange = false;
  accountPin.pinSetAt = clock.now();
  if (!queued) accountPin.pinSettlesInSec = 0;
  await secureStore.pinMustChange.remove();
  log("security", "account_pin_set", { first, ...(queued && { queued }) });
  if (!first && !queued) app.aside("web_after_fail", website.webAfterSecurityChange("pin_change"));
  if (first) await app.backups.run.afterBackupShareChanged("pin_set");
  app.changed();
  return undefined;
}

/** Tells the relay of a PIN that this device wasn't allowed to set when the user chose it. */
export async function sendPendingPin(app: AppState, verifier: string): Promise<void> {
  const { accountPin, clock, devices, log, secureStore } = app;
  if (!(await secureStore.token.read()) || !(await devices.deviceToken())) return;
  // A newer PIN may have replaced this one meanwhile.
  if ((await secureStore.pinPending.read()) !== verifier || (await hasOldKeys(app))) return;
  try {
    await put(app, verifier);
    accountPin.pinSettlesInSec = 0;
    accountPin.pinSetAt = clock.now();
    log("security", "pin_change_sent");
    app.changed();
  } catch (error) {
    // After any error the PIN stays pending, and is sent again later.
    if (error instanceof RelayDeviceTooNew) accountPin.pinSettlesInSec = error.settlesIn;
  }
}

/** Takes the account's PIN over to this device. Gives why it didn't work. */
export async function confirmVelmuraPin(app: AppState, pin: string): Promise<PinRefusal | undefined> {
  const { accountPin, connection, secureStore, settings } = app;
  if (!appPin.wellFormed(pin)) return mistake(appPin.wrongLength);
  const identity = connection.channelIdentity ?? app.identity;
  const verifier = identity && (await accountPin.verifierFor(pin));
  if (!verifier) return failure(accountPin.noIdentity);
  if ((await secureStore.pinVerifier.read()) !== verifier) {
    if (!settings.connectedMode) {
      return failure(
        "Your Velmura PIN is checked with your account, so this needs a connection. Try again when you are online.",
      );
    }
    const refusal = await check(app, identity, verifier);
    if (refusal) return refusal;
    accountPin.accountPinSet = true;
    app.aside("connect_fail", connection.connectChannel());
  }
  const unfit = await accountPin.keepHere(pin);
  if (unfit) return mistake(unfit);
  accountPin.pinSetupDue = false;
  app.changed();
  return undefined;
}

/** The account has moved to new words. A PIN that is made with the keys from before could never be typed again. */
async function hasOldKeys({ devices, newWords }: AppState): Promise<boolean> {
  await newWords.refreshRotation();
  return newWords.keysOutdated || devices.wordsRetired;
}

async function put({ relay, secureStore }: AppState, verifier: string): Promise<void> {
  const share = await relay.putPin(verifier).catch((error) => {
    if (error instanceof RelayException) throw error;
    // The relay may have taken it, and only the answer was lost. For the same PIN it gives the share again.
    return relay.putPin(verifier);
  });
  await secureStore.pinVerifier.save(verifier);
  await secureStore.savePinShare(share);
  await secureStore.pinPending.remove();
}

/** A change can wait until this device is old enough. A first PIN can't: nothing would guard the account meanwhile. */
async function queue(
  { accountPin, log, secureStore }: AppState,
  verifier: string,
  settlesIn: number,
): Promise<boolean> {
  accountPin.pinSettlesInSec = settlesIn;
  if (!accountPin.accountPinSet || !(await secureStore.pinVerifier.read())) return false;
  await secureStore.pinPending.save(verifier);
  log("security", "pin_change_queued", { h: Math.ceil(settlesIn / 3600) });
  return true;
}

function notSet({ log }: AppState, error: unknown): string {
  const known = error instanceof RelayException;
  log("security", "pin_set_fail", { e: known ? error.message : (error as Error).name });
  if (!known) return noAnswer;
  return (
    accountControlSentence(error) ?? "The relay could not keep your PIN just now. Try again in a moment."
  );
}

async function check(
  app: AppState,
  identity: VelmuraIdentity,
  verifier: string,
): Promise<PinRefusal | undefined> {
  const { accountPin, devices, relay, secureStore } = app;
  const failed = "The relay could not check your PIN just now. Try again in a moment.";
  try {
    if (identity.isHolder) {
      const login = await accountPin.loginExisting(identity, { pin: verifier });
      await secureStore.saveAccount(login.accountId, login.token);
      app.relayAccountId = login.accountId;
    } else {
      if (!(await secureStore.token.read()) || !(await devices.deviceToken())) return failure(failed);
      const share = await relay.checkPin(verifier);
      await secureStore.pinVerifier.save(verifier);
      if (share) await secureStore.savePinShare(share);
    }
    return undefined;
  } catch (error) {
    if (!(error instanceof RelayException)) return failure(noAnswer);
    const text = accountControlSentence(error) ?? failed;
    return error instanceof RelayPinWrong ? mistake(text) : failure(text);
  }
}
