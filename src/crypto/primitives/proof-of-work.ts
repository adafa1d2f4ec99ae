import { sha256 } from "@noble/hashes/sha2.js";
import { utf8 } from "./encoding.ts";

/**
 * Tries so many nonces, from `first` on. Gives the first one that makes the digest of challenge, dot and nonce
 * begin with as many zero bits as are asked for.
 */
export function findNonce(challenge: string, bits: number, first: number, count: number): number | undefined {
  // What stays the same is hashed once.
  const begun = sha256.create().update(utf8(`${challenge}.`));
  const whole = sha256.create();
  const digest = new Uint8Array(32);
  for (let nonce = first; nonce < first + count; nonce++) {
    begun
      ._cloneInto(whole)
      .update(utf8(String(nonce)))
      .digestInto(digest);
    if (leadingZeroBits(digest) >= bits) return nonce;
  }
  return undefined;
}

export function leadingZeroBits(digest: Uint8Array): number {
  const zeros = digest.findIndex((byte) => byte !== 0);
  return zeros < 0 ? digest.length * 8 : zeros * 8 + Math.clz32(digest[zeros] as number) - 24;
}
