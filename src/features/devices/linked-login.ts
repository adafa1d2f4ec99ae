import type { AppState } from "#core/hall.ts";
import { asText } from "#core/json.ts";
import { linkV3 } from "#crypto/devices/device-link.ts";
import { ed25519Pair, ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { fromBase64, readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import { RelayException } from "#net/api/relay-errors.ts";

/** Signs in with the device's own key, since it can't sign for the account. */
export async function loginLinked(app: AppState, account?: string): Promise<RelayLogin> {
  const { devices, log, relay, secureStore } = app;
  const accountId = account?.toLowerCase() ?? asText((await devices.linkedStore())?.account);
  const seed = await secureStore.deviceSeed.read();
  if (!accountId || !seed) throw new RelayException("linked device has no account or device key");

  const signing = ed25519Pair(fromBase64(seed));
  const deviceId = linkV3.deviceIdOf(signing.pub);
  const { challenge, nonce } = await relay.loginDeviceChallenge(accountId, deviceId);
  if (readBase64(nonce)?.length !== 32) throw new RelayException("login challenge nonce must be 32 bytes");
  const message = linkV3.loginMessage(accountId, deviceId, nonce);
  const signature = toBase64(ed25519Sign(message, signing.secret));
  const { deviceToken, ...login } = await relay.loginDeviceVerify(challenge, signature);
  if (deviceToken) await devices.keepDeviceToken(deviceToken);
  log("device", "login_linked");
  return login;
}
