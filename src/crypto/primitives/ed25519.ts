import { ed25519 } from "@noble/curves/ed25519.js";
import { orNone } from "#core/or-none.ts";
import { concatBytes, type KeyPair, randomBytes } from "./primitives.ts";
import { refuse, sodium } from "./sodium.ts";

// Apart from the other primitives, since the library takes longer to load than all of those, and threads that only store things don't need it.

export function ed25519Pair(seed: Uint8Array = randomBytes(32)): KeyPair {
  const [pub] = sodium("sign_seed_keypair", seed) ?? refuse("Ed25519 seed size");
  return { secret: seed, pub };
}

export function ed25519Sign(message: Uint8Array, seed: Uint8Array): Uint8Array {
  const key = concatBytes(seed, ed25519Pair(seed).pub);
  const [signature] = sodium("sign_detached", null, message, key) ?? refuse("Ed25519 could not sign");
  return signature;
}

/** Also false for a malformed key or signature, one that isn't canonical, and a key of low order. */
export function ed25519Verify(signature: Uint8Array, message: Uint8Array, pub: Uint8Array): boolean {
  if (sodium("sign_verify_detached", signature, message, pub)) return true;
  // libsodium also refuses some signatures that RFC 8032 allows: those whose signer added a point of low order. All
  // devices must agree on what is valid, so the slower library, which follows the RFC, has the last word on a refusal.
  return orNone(() => ed25519.verify(signature, message, pub, { zip215: false })) ?? false;
}
