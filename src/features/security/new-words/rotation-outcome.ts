import type { AppState } from "#core/hall.ts";
import { asInteger, asMap, asText, readJsonObject } from "#core/json.ts";

/** What a complete move has left for the user to see to. */
export interface RotationOutcome {
  /** Another own device has moved the account, and this one has waited for the new keys since then. */
  readonly outdatedSince?: number | undefined;
  /** Another own device has moved the account, and sent the new keys. */
  readonly arrived?: true | undefined;
  /** The passkey still holds the old words. */
  readonly passkey?: boolean;
  /** Trusted contacts held pieces of the old words. */
  readonly trustees?: boolean;
  readonly webSignIn?: boolean;
}

export function readRotationOutcome(stored: string | undefined): RotationOutcome | undefined {
  const json = readJsonObject(stored ?? "");
  if (!json) return undefined;
  const { passkey, trustees, webSignIn } = json;
  const ended = { ...(passkey === true && { passkey }), ...(trustees === true && { trustees }) };
  if (json.arrived === true) return { arrived: true, ...ended };
  const outdatedSince = asInteger(json.outdatedSince);
  if (outdatedSince !== undefined) return { outdatedSince, ...ended };
  return { passkey: passkey === true, trustees: trustees === true, webSignIn: webSignIn === true };
}

/** What was set up on this device and ends with the old words. The user may not have read yet what an earlier move has ended. */
export async function endedWaysBack({ recovery, secureStore, website }: AppState) {
  const unread = readRotationOutcome(await secureStore.rotationNews.read());
  const webKey = await secureStore.webKey.read();
  return {
    passkey: (await secureStore.passkeyCred.read()) !== undefined,
    trustees: recovery.pieces.shareHolders.length > 0 || unread?.trustees === true,
    webSignIn: website.webSignInOn || webKey !== undefined || unread?.webSignIn === true,
  };
}

/** What a complete move still owes to others. */
export interface KeysOwed {
  readonly seq: number;
  /** When the new keys were last sent to each own device, by the relay's clock. */
  readonly sent: Readonly<Record<string, number>>;
  /** Contacts were told. */
  readonly told: boolean;
  /** The signing key that the account has left, as base64. */
  readonly from: string;
  /** Signing in on the website has to be turned off. */
  readonly web: boolean;
}

export function readKeysOwed(stored: string | undefined): KeysOwed | undefined {
  const json = readJsonObject(stored ?? "");
  if (!json) return undefined;
  const sent = Object.fromEntries(asMap(json.sent, asInteger));
  const seq = typeof json.seq === "number" ? json.seq : 0;
  const from = asText(json.from) ?? "";
  return { seq, sent, from, told: json.told === true, web: json.web === true };
}
