import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { RelayDeviceTooNew, RelayPinWrong } from "#net/api/pin-errors.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { isFullDisk } from "#platform/platform.ts";
import { storesNothing } from "#storage/secure-store.ts";
import { diskIsFull } from "#ui/attempt.ts";
import {
  accountControlSentence,
  keysOnTheirWay,
  noAnswer,
  unprovenDevice,
} from "../../sign-in/account-control-sentence.ts";
import { signInShowing, type TypedPin } from "../../sign-in/sign-in.ts";
import { appPin } from "../app-pin.ts";
import { dropPending, hasOldKeys, notePending, putPin } from "./pending-pin.ts";

/** Why a PIN was refused. A "mistake" is mended by typing another one; a "failure" isn't the user's doing. */
export interface PinRefusal {
  text: string;
  kind: "mistake" | "failure";
}

const mistake = (text: string): PinRefusal => ({ text, kind: "mistake" });
const failure = (text: string): PinRefusal => ({ text, kind: "failure" });

const needsConnection =
  "Your Velmura PIN is kept with your account, so this needs a connection. Try again when you are online.";

/** Chooses or changes the PIN. Gives why it didn't work. */
export async function setVelmuraPin(app: AppState, pin: string): Promise<PinRefusal | undefined> {
  const { accountPin, appLock, quiet, secureStore, settings } = app;
  // Whoever came in without the PIN may have done so before this device heard of a newer one.
  const old = accountPin.pinMustChange ? await secureStore.pinVerifier.read() : undefined;
  const refusal = appPin.validate(pin);
  if (refusal) return mistake(refusal);
  if (quiet.decoyActive) {
    await appLock.setAppPin(pin);
    return undefined;
  }
  const isAlone = !settings.connectedMode || !(await secureStore.token.read());
  if (isAlone && !accountPin.pinMustChange) return failure(needsConnection);
  if (secureStore.memoryOnly) return failure(storesNothing);
  const verifier = await accountPin.newVerifierFor(pin);
  if (!verifier) return failure(accountPin.noIdentity);
  if (await appLock.duressCollides(pin)) return mistake(appPin.tooEasy);
  const obstacle = isAlone ? needsConnection : await obstacleOf(app);
  if (obstacle && !accountPin.pinMustChange) return failure(obstacle);
  try {
    return await change(app, pin, verifier, await appLock.recordOf(pin), obstacle, old);
  } catch (error) {
    if (isFullDisk(error)) return failure(diskIsFull);
    throw error;
  }
}

/** Why the account takes no PIN from this device. */
async function obstacleOf(app: AppState): Promise<string | undefined> {
  if (!(await app.devices.deviceToken())) return unprovenDevice;
  return (await hasOldKeys(app)) ? keysOnTheirWay : undefined;
}

/** Gives why the relay didn't take it. */
async function change(
  app: AppState,
  pin: string,
  verifier: string,
  lockRecord: string,
  obstacle: string | undefined,
  old: string | undefined,
): Promise<PinRefusal | undefined> {
  const { accountPin, appLock, clock, connection, log, newWords, secureStore, website } = app;
  const first = !accountPin.accountPinSet;
  // A first PIN can't wait: nothing would guard the account meanwhile, and it may have got one elsewhere.
  const mayWait = !first && (await secureStore.pinVerifier.read()) !== undefined;
  const before = await secureStore.pinPending.read();
  await newWords.preparePin(verifier, pin);
  if (mayWait) await notePending(app, verifier, lockRecord);
  let outcome: "sent" | "waits" | "here" = "sent";
  try {
    if (obstacle) throw new RelayException(obstacle);
    await putPin(app, verifier, old);
  } catch (error) {
    const tooNew = error instanceof RelayDeviceTooNew;
    if (tooNew) accountPin.pinSettlesInSec = error.settlesIn;
    const unanswered = !(error instanceof RelayException);
    // Somebody who forgot the PIN must get past the lock, also on a device from which the account never takes another.
    const { pinMustChange } = accountPin;
    if (mayWait && (tooNew || unanswered || pinMustChange)) outcome = "waits";
    else if (pinMustChange) outcome = "here";
    else {
      if (mayWait) await dropPending(app, before);
      if (isFullDisk(error)) throw error;
      return failure(notSet(app, error));
    }
  }
  await appLock.takeRecord(lockRecord);
  if (outcome !== "waits") await dropPending(app);
  accountPin.pinWaits = outcome === "waits";
  app.aside("pin_typed_unsaved", appLock.pinTyped());
  accountPin.pinSetupDue = false;
  accountPin.pinMustChange = false;
  await secureStore.pinMustChange.keep(false);
  if (outcome !== "here") {
    accountPin.accountPinSet = true;
    accountPin.pinSetAt = clock.now();
  }
  if (outcome === "sent") {
    accountPin.pinSettlesInSec = 0;
    // Whoever had forgotten the one that was chosen elsewhere had no connection.
    app.aside("connect_fail", connection.connectChannel());
  }
  if (outcome === "waits")
    log("security", "pin_change_queued", { h: Math.ceil(accountPin.pinSettlesInSec / 3600) });
  log("security", "account_pin_set", { first, ...(outcome === "waits" && { queued: true }) });
  if (!first && outcome === "sent") app.aside("web_after_fail", website.webAfterSecurityChange("pin_change"));
  if (first && outcome === "sent") await app.backups.run.afterBackupShareChanged("pin_set");
  app.changed();
  return undefined;
}

/** Takes the account's PIN over to this device. Gives why it didn't work. */
export async function confirmVelmuraPin(app: AppState, pin: string): Promise<PinRefusal | undefined> {
  const { accountPin, connection, settings } = app;
  if (!appPin.wellFormed(pin)) return mistake(appPin.wrongLength);
  const identity = connection.channelIdentity ?? app.identity;
  if (!identity) return failure(accountPin.noIdentity);
  let unfit: string | undefined;
  const taken = async () => {
    unfit = await accountPin.keepHere(pin);
  };
  // After a reset the same digits may have been chosen again, and guard another share.
  if (accountPin.shareOutdated || !(await accountPin.pinMatchesHere(pin))) {
    if (!settings.connectedMode) {
      return failure(
        "Your Velmura PIN is checked with your account, so this needs a connection. Try again when you are online.",
      );
    }
    const refusal = await check(app, identity, pin, taken);
    if (refusal) return refusal;
    accountPin.accountPinSet = true;
    app.aside("connect_fail", connection.connectChannel());
  } else await taken();
  if (unfit) return mistake(unfit);
  accountPin.pinSetupDue = false;
  app.changed();
  return undefined;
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
  pin: string,
  taken: TypedPin["taken"],
): Promise<PinRefusal | undefined> {
  const { accountPin } = app;
  const failed = "The relay could not check your PIN just now. Try again in a moment.";
  try {
    const verifier = await accountPin.verifierFor(pin);
    if (!verifier) return failure(accountPin.noIdentity);
    await signInShowing(app, identity, { pin: verifier, taken });
    return undefined;
  } catch (error) {
    if (!(error instanceof RelayException)) return failure(noAnswer);
    const text = accountControlSentence(error) ?? failed;
    return error instanceof RelayPinWrong ? mistake(text) : failure(text);
  }
}
