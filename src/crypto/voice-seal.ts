/*
 * Encrypts bytes to an X25519 public key. Sealing makes a fresh key pair for each box and writes
 * its public key, the nonce and the ciphertext in that order; opening cuts them apart by fixed
 * sizes and derives the same key. The context is authenticated but not sent, so opening with
 * another one gives undefined.
 */
import { utf8 } from "./encoding.ts";
import {
  chachaOpen,
  chachaSeal,
  concatBytes,
  hkdf,
  type KeyPair,
  randomBytes,
  x25519Pair,
  x25519Shared,
} from "./primitives.ts";

const [keySize, nonceSize, tagSize] = [32, 12, 16];

/** Seals a request to the holder of a public profile's inbox. Both sides name the profile as the context. */
export const voiceSeal = { seal, open };

/** Nothing when nobody can hold the key. */
function seal(to: Uint8Array, context: string, plain: Uint8Array): Uint8Array | undefined {
  if (to.length !== keySize) return undefined;
  const ephemeral = x25519Pair();
  const shared = sharedWith(ephemeral.secret, to);
  if (!shared) return undefined;
  const nonce = randomBytes(nonceSize);
  const sealed = chachaSeal(sealKey(shared, ephemeral.pub, to), nonce, plain, utf8(context));
  return concatBytes(ephemeral.pub, nonce, sealed);
}

function open({ secret, pub }: KeyPair, context: string, sealed: Uint8Array): Uint8Array | undefined {
  // An empty request already takes 32 + 12 + 16 = 60 bytes, so anything shorter can't be a box.
  if (sealed.length < keySize + nonceSize + tagSize) return undefined;
  const ephemeral = sealed.subarray(0, keySize);
  const nonce = sealed.subarray(keySize, keySize + nonceSize);
  const shared = sharedWith(secret, ephemeral);
  if (!shared) return undefined;
  try {
    const body = sealed.subarray(keySize + nonceSize);
    return chachaOpen(sealKey(shared, ephemeral, pub), nonce, body, utf8(context));
  } catch {
    return undefined;
  }
}

function sharedWith(secret: Uint8Array, pub: Uint8Array): Uint8Array | undefined {
  try {
    return x25519Shared(secret, pub);
  } catch {
    return undefined;
  }
}

function sealKey(shared: Uint8Array, ephemeral: Uint8Array, to: Uint8Array): Uint8Array {
  // Both public keys enter the derivation, ephemeral first; another order on one side would give
  // another key.
  return hkdf(shared, "velmura-voice-req-seal-v1", 32, concatBytes(ephemeral, to));
}
