import { aesBox } from "../primitives/aes-box.ts";
import { b64u, fromUtf8, toBase64, unb64u, utf8 } from "../primitives/encoding.ts";
import { concatBytes, hkdf, hmacSha256, sameBytes, sha256 } from "../primitives/primitives.ts";

const magic = utf8("VLMD1");

/**
 * Seals the recovery words under the passkey's PRF output for a fixed salt. The relay stores the result; the same
 * passkey finds and opens it on another device.
 */
export const passkeySeal = { salt, seal, open, ownerTag, blobKey, pinRecovery };

/** The PRF salt. It is fixed, so that a passkey always gives the same output. */
function salt(): Uint8Array {
  return sha256(utf8("velmura-door-d-v1"));
}

function seal(prf: Uint8Array, secret: string): string {
  return b64u(concatBytes(magic, aesBox.seal(sealKey(prf), utf8(secret.trim()), magic)));
}

function open(prf: Uint8Array, text: string): string | undefined {
  try {
    const bytes = unb64u(text);
    if (!sameBytes(bytes.subarray(0, 5), magic)) return undefined;
    return fromUtf8(aesBox.open(sealKey(prf), bytes.subarray(5), magic)).trim() || undefined;
  } catch {
    return undefined;
  }
}

/** Lets the relay see that whoever replaces or removes the seal has the passkey. */
function ownerTag(prf: Uint8Array): string {
  return b64u(hmacSha256(hkdf(prf, "velmura door D owner v1"), utf8("own")));
}

/** Where the relay keeps the seal. */
function blobKey(credentialId: Uint8Array): string {
  return b64u(sha256(credentialId));
}

/** The secret, derived from the passkey, that the relay accepts in place of a forgotten PIN. */
function pinRecovery(prf: Uint8Array): string {
  return toBase64(hkdf(prf, "velmura door D pin-recovery v1"));
}

function sealKey(prf: Uint8Array): Uint8Array {
  return hkdf(prf, "velmura door D seal v1");
}
