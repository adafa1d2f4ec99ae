/*
 * Signs a linked device in by a challenge: the relay gives a nonce for this account and device,
 * the device signs it, and the signature is exchanged for a login.
 */
import type { AppState } from "#core/hall.ts";
import { asText } from "#core/json.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import { RelayException } from "#net/api/relay-errors.ts";

/** Signs in with the device's own key, since it can't sign for the account. */
export async function loginLinked(app: AppState, account?: string): Promise<RelayLogin> {
  const { devices, log, relay, secureStore } = app;
  const accountId = account?.toLowerCase() ?? asText((await devices.linkedStore())?.account);
  if (!accountId || !(await secureStore.deviceSeed.read()))
    throw new RelayException("linked device has no account or device key");

  const { challenge, nonce } = await relay.loginDeviceChallenge(accountId, await devices.ensureDeviceId());
  // A nonce of another length, or one that isn't base64, gets no signature.
  if (readBase64(nonce)?.length !== 32) throw new RelayException("login challenge nonce must be 32 bytes");
  const { signature } = await devices.signedLogin(accountId, nonce);
  // The device token is split off for noteSignedIn, so callers get the login without it.
  const { deviceToken, ...login } = await relay.loginDeviceVerify(challenge, signature);
  await devices.noteSignedIn(deviceToken);
  log("device", "login_linked");
  return login;
}
