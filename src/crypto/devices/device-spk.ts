import { utf8 } from "../primitives/encoding.ts";
import { signedBy } from "../primitives/signed-by.ts";

/** "legacy": the signature can't be checked, since the account's signing key isn't known yet. */
type DeviceSpkVerdict = "signed" | "legacy" | "refused";

interface DeviceSpkClaim {
  readonly deviceId: string;
  readonly spk: string;
  readonly signature?: string | undefined;
  /** The account's Ed25519 signing key, as base64. */
  readonly signingKey?: string | undefined;
}

/** The account's signature which binds a signed prekey to one of its devices. */
export const deviceSpk = { message, verify, judge };

function message(deviceId: string, spk: string): Uint8Array {
  return utf8(`velmura.device-spk.v1|${deviceId}|${spk}`);
}

function verify({ deviceId, spk, signature, signingKey }: DeviceSpkClaim): boolean {
  return signedBy(signingKey, signature, message(deviceId, spk));
}

/** Set `required` for a device that has had a valid signature before: it may not fall back to "legacy". */
function judge(claim: DeviceSpkClaim, { required }: { required: boolean }): DeviceSpkVerdict {
  if (!claim.signature) return "refused";
  if (!claim.signingKey) return required ? "refused" : "legacy";
  return verify(claim) ? "signed" : "refused";
}
