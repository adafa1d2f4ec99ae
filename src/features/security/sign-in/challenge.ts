/*
 * Proves to the relay that this device has the account's keys. A challenge is fetched and signed,
 * and the signature goes back with the device's own signed login and the answer about the PIN.
 * Both signatures are made over the same nonce, so they have to come from one challenge.
 */
import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { loginMessageV2, type PinAnswer } from "#net/api/account-calls.ts";
import type { BackupShares } from "#net/api/pin-calls.ts";
import { RelayException } from "#net/api/relay-errors.ts";

/** Signs in with the account's keys, and keeps nothing of it but the device's own token. */
export async function answerChallenge(app: AppState, identity: VelmuraIdentity, answer: PinAnswer) {
  const { devices, relay } = app;
  const { accountId, challenge, nonce, signature } = await signedChallenge(app, identity);
  const device = await devices.signedLogin(accountId, nonce);
  const { deviceToken, ...login } = await relay.loginVerify(challenge, signature, device, answer);
  await devices.noteSignedIn(deviceToken);
  return login;
}

/**
 * The flag turns true only once both the verifier and the share are kept; if either fails, it
 * stays as it was.
 */
export async function keepPinShare(app: AppState, pin: string, shares: BackupShares): Promise<void> {
  await Promise.all([app.accountPin.keepVerifier(pin), app.accountPin.takeShare(shares)]);
  app.accountPin.accountPinSet = true;
}

export async function signedChallenge(app: AppState, identity: VelmuraIdentity) {
  const { accountId, challenge, nonce } = await app.relay.loginChallenge(toBase64(identity.identityPub));
  const length = readBase64(nonce)?.length ?? 0;
  // A nonce that can't be read counts as 0 bytes, so it too is refused before anything is signed.
  if (length !== 32) {
    app.log("security", "login_nonce_bad", { n: length });
    throw new RelayException("login challenge nonce must be 32 bytes");
  }
  return {
    accountId,
    challenge,
    nonce,
    signature: toBase64(identity.sign(loginMessageV2(challenge, nonce))),
  };
}
