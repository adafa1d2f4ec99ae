/*
 * Checks a signature file against the raw bytes of a manifest: plain fields first, then the
 * digest, then the Ed25519 signature. The first check that fails names the fault.
 */
import { readJsonObject } from "#core/json.ts";
import { ed25519Verify } from "#crypto/primitives/ed25519.ts";
import { readBase64, toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";

export type SignatureFault = "shape" | "version" | "alg" | "key" | "sha256" | "sig";

export function sha256Hex(bytes: Uint8Array): string {
  return toHex(sha256(bytes));
}

/** Why the signature file doesn't vouch for exactly these bytes; nothing when it does. */
export function verify(
  manifest: Uint8Array,
  signatureFile: string,
  publisherKey: string,
): SignatureFault | undefined {
  const file = readJsonObject(signatureFile);
  if (!file) return "shape";
  if (file.v !== 1) return "version";
  if (file.alg !== "ed25519") return "alg";
  // The file's key is only compared. The signature is checked with `publisherKey`, so a file can't
  // bring its own.
  if (file.key !== publisherKey) return "key";
  if (typeof file.sha256 !== "string" || file.sha256.toLowerCase() !== sha256Hex(manifest)) return "sha256";
  const signature = readBase64(file.sig);
  const key = readBase64(publisherKey);
  // Wrong lengths end as "sig" before `ed25519Verify` sees them.
  const isValid = signature?.length === 64 && key?.length === 32 && ed25519Verify(signature, manifest, key);
  return isValid ? undefined : "sig";
}
