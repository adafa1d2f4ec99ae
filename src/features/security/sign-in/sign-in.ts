import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import type { PinAnswer, RelayLogin } from "#net/api/account-calls.ts";
import {
  RelayPinLocked,
  RelayPinNoRecovery,
  RelayPinRequired,
  RelayPinResetStarted,
  RelayPinWrong,
} from "#net/api/pin-errors.ts";
import {
  isRefusal,
  RelayBusy,
  RelayDeviceUnlisted,
  RelayException,
  RelayIdentityRotated,
  RelayNotRegistered,
} from "#net/api/relay-errors.ts";
import { errorText } from "#platform/log-text.ts";
import { PlatformError } from "#platform/platform.ts";
import { finishRotation } from "../new-words/finish-rotation.ts";
import { register } from "../onboarding/registration.ts";
import { refuseOldKeys } from "../pin/account/pending-pin.ts";
import { appPin } from "../pin/app-pin.ts";
import type { PinAsk, PinAsker } from "../pin/asking/pin-ask.ts";
import { cancelled } from "../recovery/passkey-recovery.ts";
import { accountControlSentence, resetDone, whyNotDone } from "./account-control-sentence.ts";
import { answerChallenge, keepPinShare, signedChallenge } from "./challenge.ts";

/** The PIN has to be typed, although this device may know it: somebody else may sit here. */
export interface Typing {
  readonly mustType?: boolean;
}

/** With a recovery key, `pin` is the new PIN. Without a `pin`, the stored verifier is sent. */
interface SignInWith extends Pick<PinAnswer, "pin" | "reset" | "recovery">, Typing {
  /** Called once the relay has taken the PIN: the lock has it before it counts as known here, or a kill in between leaves the old one. */
  readonly taken?: () => Promise<unknown>;
}

export interface TypedPin {
  readonly pin: string;
  readonly taken: () => Promise<unknown>;
}

/** One exchange: the relay sees that this device has the keys. */
export async function loginExisting(
  app: AppState,
  identity: VelmuraIdentity,
  { mustType = false, recovery, reset, taken, ...given }: SignInWith = {},
): Promise<RelayLogin> {
  if (!identity.isHolder) return app.devices.loginLinked();
  const { secureStore } = app;
  const mayUseStored = reset !== "start" && !mustType;
  const pin = given.pin ?? (mayUseStored ? await secureStore.pinVerifier.read() : undefined);
  const answer = recovery ? { recovery, newPin: pin } : { pin, reset };
  const { former, share, ...login } = await answerChallenge(app, identity, answer);
  await taken?.();
  if (pin && share) await keepPinShare(app, pin, { former, share });
  // A pending change of the PIN is outdated now.
  if (recovery || reset === "complete") await secureStore.pinPending.remove();
  return login;
}

/** Signs this device in and shows the relay the PIN, also where the device's own key lets it in whatever that is. */
export async function signInShowing(
  app: AppState,
  identity: VelmuraIdentity,
  typed: TypedPin,
): Promise<void> {
  const { accountPin, devices, relay, secureStore } = app;
  const { accountId, token } = await loginExisting(app, identity, typed);
  await secureStore.saveAccount(accountId, token);
  app.relayAccountId = accountId;
  // The next connection would do it too, but the present one may last for days.
  app.aside("device_record_fail", devices.ensureDeviceRecord());
  if (identity.isHolder) return;
  await refuseOldKeys(app);
  const share = await relay.checkPin(typed.pin);
  await typed.taken();
  await accountPin.keepVerifier(typed.pin);
  if (share) await accountPin.takeShare(share);
}

/** The relay has no account for these keys: it has moved to others, or is gone. */
export function isWithoutAccount(error: unknown): boolean {
  return error instanceof RelayIdentityRotated || error instanceof RelayNotRegistered;
}

/**
 * What somebody with the words may know before they have the PIN; nothing when the relay doesn't say. It fails when these keys have no
 * account any more.
 */
export async function pinStatus(app: AppState, identity: VelmuraIdentity) {
  try {
    const { challenge, signature } = await signedChallenge(app, identity);
    return await app.relay.pinStatus(challenge, signature);
  } catch (error) {
    if (isWithoutAccount(error)) throw error;
    return undefined;
  }
}

/** Whether nobody has an account with these keys; nothing when the relay doesn't say. */
export function hasNoAccount(app: AppState, identity: VelmuraIdentity): Promise<boolean | undefined> {
  return pinStatus(app, identity).then(
    (status) => status && false,
    () => true,
  );
}

/**
 * Signs in, and asks the user for the PIN when the relay wants it; nothing when they turn away. With nobody there to
 * ask it fails with `RelayPinRequired`, and with `RelayPinResetStarted` while a forgotten PIN has to wait.
 */
export async function loginWithPin(
  app: AppState,
  identity: VelmuraIdentity,
  kind: "restore" | "confirm",
  typing?: Typing,
): Promise<RelayLogin | undefined> {
  try {
    return await loginExisting(app, identity, typing);
  } catch (error) {
    // The PIN was changed on another device.
    if (error instanceof RelayPinWrong) await app.accountPin.keepVerifier(undefined);
    else if (!(error instanceof RelayPinRequired)) throw error;
  }
  const { accountPin } = app;
  if (!accountPin.pinAsker) throw new RelayPinRequired();
  accountPin.asking = true;
  try {
    return await askUntilIn(app, identity, kind, accountPin.pinAsker);
  } finally {
    accountPin.asking = false;
    app.changed();
  }
}

const waysAroundPin = { forgot: chooseAfterReset, passkey: chooseWithPasskey };

async function askUntilIn(
  app: AppState,
  identity: VelmuraIdentity,
  kind: PinAsk["kind"],
  pinAsker: PinAsker,
): Promise<RelayLogin | undefined> {
  let ask: PinAsk = { kind };
  for (;;) {
    const reply = await pinAsker(ask);
    if (!reply) return undefined;
    const outcome =
      typeof reply === "object"
        ? await tryPin(app, identity, reply.pin)
        : await waysAroundPin[reply](app, identity, pinAsker);
    if (!outcome || "token" in outcome) return outcome;
    ask = { kind, ...outcome };
  }
}

/** What the next prompt shows after a wrong PIN. */
type Refused = Omit<PinAsk, "kind">;

async function tryPin(app: AppState, identity: VelmuraIdentity, pin: string): Promise<RelayLogin | Refused> {
  try {
    const { accountPin } = app;
    const verifier = await accountPin.signInVerifierFor(pin);
    return await loginExisting(app, identity, { pin: verifier, taken: () => accountPin.keepHere(pin) });
  } catch (error) {
    const message = accountControlSentence(error);
    if (error instanceof RelayPinWrong) return { message, triesLeft: error.triesLeft };
    if (error instanceof RelayPinLocked) return { message, lockedUntil: error.until };
    throw error;
  }
}

/** Begins the wait for a new PIN, or ends one that is over. */
async function chooseAfterReset(
  app: AppState,
  identity: VelmuraIdentity,
  pinAsker: PinAsker,
): Promise<RelayLogin | Refused | undefined> {
  const { accountPin, connection, devices } = app;
  try {
    await loginExisting(app, identity, { reset: "start" });
  } catch (error) {
    if (!(error instanceof RelayPinResetStarted)) throw error;
    const { resetDueAt = 0 } = error;
    if (resetDueAt > connection.toldByRelay) {
      // The PIN doesn't keep a linked device out, only the words from it.
      if (!devices.linkedWithoutWords) await accountPin.waitForReset(resetDueAt);
      throw error;
    }
  }
  const reply = await pinAsker({ kind: "choose" });
  if (typeof reply !== "object") return undefined;
  const message = appPin.validate(reply.pin);
  if (message) return { message };
  try {
    const login = await loginWithNewPin(app, identity, reply.pin, { reset: "complete" });
    await accountPin.clearResetWait();
    return login;
  } catch (error) {
    if (error instanceof RelayPinWrong) return { message: resetDone, triesLeft: error.triesLeft };
    if (error instanceof RelayException) return { message: whyNotDone(error) };
    throw error;
  }
}

const passkeyNotSetUp =
  "Your passkey was not set up to replace a forgotten PIN. Start a 7-day reset instead, or change the PIN on a device that is still signed in.";

/** The passkey stands in for the forgotten PIN, and a new one is chosen at once. */
async function chooseWithPasskey(
  app: AppState,
  identity: VelmuraIdentity,
  pinAsker: PinAsker,
): Promise<RelayLogin | Refused> {
  if ((await pinStatus(app, identity))?.recoverySet === false) return { message: passkeyNotSetUp };
  let recovery: string;
  try {
    recovery = await app.recovery.passkey.pinRecoveryFromPasskey();
  } catch (error) {
    if (!(error instanceof RelayException)) throw error;
    return error.message === cancelled ? {} : { message: error.message };
  }
  const reply = await pinAsker({ kind: "choose" });
  if (typeof reply !== "object") return {};
  try {
    const login = await loginWithNewPin(app, identity, reply.pin, { recovery });
    app.log("security", "pin_recovered_passkey");
    return login;
  } catch (error) {
    const message = accountControlSentence(error);
    if (error instanceof RelayPinNoRecovery) return { message: passkeyNotSetUp };
    if (error instanceof RelayPinLocked) return { message, lockedUntil: error.until };
    if (!(error instanceof RelayPinWrong)) throw error;
    return {
      message: `That passkey is not the one for this account. ${message}`,
      triesLeft: error.triesLeft,
    };
  }
}

/** Replaces a forgotten PIN, at the relay and for the lock here. */
export async function loginWithNewPin(
  app: AppState,
  identity: VelmuraIdentity,
  pin: string,
  right: Omit<SignInWith, "pin">,
): Promise<RelayLogin> {
  const { accountPin, clock, secureStore } = app;
  const taken = () => accountPin.keepHere(pin);
  const answer = { ...right, pin: await accountPin.newVerifierFor(pin), taken };
  const login = await loginExisting(app, identity, answer).catch((error) => {
    if (error instanceof RelayException) throw error;
    // The relay may have taken the PIN, and only the answer was lost. It gives it again.
    return loginExisting(app, identity, answer);
  });
  accountPin.pinSetAt = clock.now();
  accountPin.pinMustChange = false;
  await secureStore.pinMustChange.remove();
  return login;
}

/** Gets the account in, whatever the relay knows of it by now, and keeps what it is let in with. */
export async function loginOrRegister(
  app: AppState,
  identity: VelmuraIdentity,
  typing?: Typing,
): Promise<RelayLogin> {
  const login = await signInAnew(app, identity, typing);
  await keepLogin(app, login);
  if (!identity.isHolder) await checkStoredPin(app);
  return login;
}

/** Keeps what lets the account in. Another relay than before may call it otherwise. */
export async function keepLogin(app: AppState, { accountId, token }: RelayLogin): Promise<void> {
  await app.relayAccount.noteAccount(accountId);
  await app.secureStore.saveAccount(accountId, token);
  app.relayAccountId = accountId;
}

/**
 * Forgets the PIN that is stored here unless it is still the account's. A device without the words signs in with its own key, whatever the PIN
 * is. If the PIN was changed meanwhile, the old one mustn't go on opening this device.
 */
async function checkStoredPin(app: AppState): Promise<void> {
  const { accountPin, log, relay, secureStore } = app;
  const verifier = await secureStore.pinVerifier.read();
  // A change that waits here finds that out by itself.
  if ((await secureStore.pinPending.read()) !== undefined) return;
  if (verifier === undefined) return noteMissedPin(app);
  // Not only after the answer: whoever ends Velmura before that would go on with the old one.
  await accountPin.keepVerifier(undefined);
  try {
    await refuseOldKeys(app);
    await relay.checkPin(verifier);
  } catch (error) {
    log("security", "pin_unconfirmed", { e: (error as Error).name });
    if (isRefusal(error)) return;
    // The PIN may still be the right one. This device signs in anew, and asks again.
    await secureStore.token.remove();
    await accountPin.keepVerifier(verifier);
    throw error;
  }
  await accountPin.keepVerifier(verifier);
}

/** What the relay says when an account has a PIN in place of another. */
const newPins: ReadonlySet<string> = new Set([
  "pin_changed",
  "pin_recovered",
  "pin_reset_done",
  "device_blocked",
]);

/** Whoever has put off typing the PIN here knows none that could be checked, and mustn't get past a new one for that. */
async function noteMissedPin({ accountPin, relay, secureStore }: AppState): Promise<void> {
  const seen = await secureStore.noticeCursor.read();
  // This device has only just joined.
  if (seen === undefined || accountPin.isRefused) return;
  try {
    const { notices } = await relay.securityNotices();
    if (!notices.some(({ id = 0, kind }) => id > seen && newPins.has(kind))) return;
  } catch (error) {
    if (isRefusal(error)) return;
    // This device signs in anew, and asks again.
    await secureStore.token.remove();
    throw error;
  }
  await secureStore.pinMissed.save(true);
  await accountPin.keepVerifier(undefined);
}

async function signInAnew(app: AppState, given: VelmuraIdentity, typing?: Typing): Promise<RelayLogin> {
  const moved = await finishRotation(app, given);
  if (moved?.login) return moved.login;
  const identity = moved?.identity ?? given;
  try {
    // Whoever closed the window at the first question has never been in here.
    const login = await loginWithPin(app, identity, app.relayAccountId ? "confirm" : "restore", typing);
    if (!login) throw new RelayPinRequired();
    return login;
  } catch (error) {
    if (error instanceof RelayIdentityRotated) {
      // Another sign-in has just brought the new words.
      if (app.identity && app.identity !== identity)
        throw new PlatformError("gone", "these keys were replaced");
      return withRetiredWords(app, error);
    }
    if (error instanceof RelayNotRegistered && !app.onboarding.hasUnprovenWords)
      return register(app, identity);
    throw error;
  }
}

/**
 * The account has moved to new words. Tries to sign in as a linked device, since this one may still be on its list.
 */
async function withRetiredWords(app: AppState, refusal: RelayIdentityRotated): Promise<RelayLogin> {
  const { devices, log, newWords, secureStore } = app;
  const account = await secureStore.accountId.read();
  if (!account || !(await secureStore.deviceSeed.read())) throw refusal;
  const login = await devices.loginLinked(account).catch((error) => {
    const isRefused = error instanceof RelayDeviceUnlisted && error.code === error.message;
    // A lost answer or a full disk says nothing about this device's place, and whoever connects comes again.
    if (!isRefused) throw error instanceof PlatformError ? error : new RelayBusy(errorText(error));
    // A device that still waited to be let in never will be: its words belong to nobody.
    devices.endApproval();
    throw refusal;
  });
  await newWords.noteOutdated();
  log("security", "words_retired_login");
  return login;
}
