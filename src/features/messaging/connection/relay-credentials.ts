import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { whyNotDone } from "#features/security/sign-in/account-control-sentence.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import { RelayPinRequired, RelayPinResetStarted } from "#net/api/pin-errors.ts";
import {
  isRefusal,
  RelayAccountGone,
  RelayAccountMoved,
  RelayBetaFull,
  RelayDeviceRemoved,
  RelayDeviceUnlisted,
} from "#net/api/relay-errors.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import { isFullDisk } from "#platform/platform.ts";
import { endVanishedAccount, followMove } from "./account-home.ts";

/**
 * The credentials for the link: what is stored, as long as the relay takes it. Nothing when the relay doesn't let
 * this account in now; then the status of the link says why.
 */
export async function relayCredentials(
  app: AppState,
  identity: VelmuraIdentity,
): Promise<RelayLogin | undefined> {
  const { log, secureStore } = app;
  const [accountId, token] = await Promise.all([secureStore.accountId.read(), secureStore.token.read()]);
  if (accountId && token) return ensureValidToken(app, identity, { accountId, token });
  log("relay", "bootstrap_credentials", { why: accountId ? "no_token" : "no_account" });
  return signIn(app, identity, "bootstrap");
}

async function ensureValidToken(
  app: AppState,
  identity: VelmuraIdentity,
  stored: RelayLogin,
): Promise<RelayLogin | undefined> {
  const { connection, log, lost, relay } = app;
  let isRemoved = false;
  try {
    const accountId = await relay.me();
    connection.setStatus("registered");
    return { accountId, token: stored.token };
  } catch (error) {
    if (!isRefusal(error)) {
      // The link itself waits for the network, and for the relay.
      log("relay", "token_check_skipped_offline");
      return stored;
    }
    if (error instanceof RelayAccountGone) {
      connection.setStatus("error", "The relay no longer knows your account");
      // Not waited for: a wipe ends what is being connected here.
      app.aside("account_gone_fail", endVanishedAccount(app, error));
      return undefined;
    }
    if (error instanceof RelayAccountMoved) return followMove(app, identity, error.endpoint, "me");
    isRemoved = error instanceof RelayDeviceRemoved;
  }
  // A device that was signed out may also have been reported lost, and must not sign in again then.
  await lost.checkLostQuietly("signed_out");
  if (app.identity !== identity) return undefined;
  if (isRemoved) {
    connection.noteTurnedAway("device_removed");
    return undefined;
  }
  return signIn(app, identity, "reauth");
}

const signedOut = "This device was signed out of your account. Enter your Velmura PIN to reconnect.";
const failures = {
  bootstrap: (why: string) => `Could not register with the relay: ${why}`,
  reauth: (why: string) => `Relay re-auth failed: ${why}`,
};

async function signIn(
  app: AppState,
  identity: VelmuraIdentity,
  where: keyof typeof failures,
): Promise<RelayLogin | undefined> {
  const { accountPin, accounts, connection, log, onboarding } = app;
  try {
    const login = await accountPin.loginOrRegister(identity);
    accounts.clearBetaFull();
    connection.setStatus("registered");
    log("relay", `${where}_ok`, { acct: shortId(login.accountId) });
    return login;
  } catch (error) {
    if (error instanceof RelayAccountMoved) return followMove(app, identity, error.endpoint, where);
    if (error instanceof RelayDeviceUnlisted && error.code === error.message) {
      connection.noteTurnedAway("device_unknown");
      return undefined;
    }
    if (onboarding.noteRefusal(error)) return undefined;
    log("error", `${where}_fail`, { err: errorText(error) });
    // Without an account there is no link yet that would say so.
    if (!isRefusal(error) && !isFullDisk(error)) await connection.noteFailure(errorText(error));
    // Whoever has turned away from the question for the PIN must find a way back to it.
    connection.signInNeeded = error instanceof RelayPinRequired;
    // The relay has answered, so nothing is wrong with the network.
    if (connection.signInNeeded) connection.netVerdict = "healthy";
    if (error instanceof RelayBetaFull) connection.netVerdict = "closed";
    const wasSignedOut = connection.signInNeeded && where === "reauth";
    const toSettle = wasSignedOut ? signedOut : accountPin.accountControlSentence(error);
    // The user knows that they have to wait.
    const waits = error instanceof RelayPinResetStarted;
    connection.setStatus("error", waits ? undefined : (toSettle ?? failures[where](whyNotDone(error))));
    // Something in front of the relay refuses too, and that passes. What the user has to settle has a sentence.
    if (!waits && toSettle === undefined) connection.connectLater();
    return undefined;
  }
}
