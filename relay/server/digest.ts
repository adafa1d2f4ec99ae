import { utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";

/** What is kept of a secret that somebody will show again. */
export function digestOf(secret: string): Uint8Array {
  return sha256(utf8(secret));
}
