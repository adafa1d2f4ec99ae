import { utf8 } from "../primitives/encoding.ts";
import { signedBy } from "../primitives/signed-by.ts";

/** A device from before signed prekeys counts as "legacy" as long as nothing contradicts that. */
export type DeviceSpkVerdict = "signed" | "legacy" | "refused";

export interface DeviceSpkClaim {
  readonly deviceId: string;
  readonly spk: string;
  readonly signature?: string | undefined;
  /** The account's Ed25519 signing key, as base64. */
  readonly signingKey?: string | undefined;
}

/** The account's word that a signed prekey belongs to one of its devices. */
export const deviceSpk = { message, verify, judge };

function message(deviceId: string, spk: string): Uint8Array {
  return utf8(`velmura.device-spk.v1|${deviceId}|${spk}`);
}

function verify({ deviceId, spk, signature, signingKey }: DeviceSpkClaim): boolean {
  return signedBy(signingKey, signature, message(deviceId, spk));
}

/** Required for a device that has once shown a good signature: it can't go back to none. */
function judge(claim: DeviceSpkClaim, { required }: { required: boolean }): DeviceSpkVerdict {
  if (!claim.signature) return "refused";
  if (!claim.signingKey) return required ? "refused" : "legacy";
  return verify(claim) ? "signed" : "refused";
}
