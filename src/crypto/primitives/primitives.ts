import { gcm } from "@noble/ciphers/aes.js";
import { chacha20poly1305 } from "@noble/ciphers/chacha.js";
import { ed25519, x25519 } from "@noble/curves/ed25519.js";
import { hkdf as deriveKey } from "@noble/hashes/hkdf.js";
import { hmac } from "@noble/hashes/hmac.js";
import { sha1 } from "@noble/hashes/legacy.js";
import { sha256 as digest } from "@noble/hashes/sha2.js";
import { concatBytes, randomBytes } from "@noble/hashes/utils.js";
import { asBytes, toHex, utf8 } from "./encoding.ts";

export { concatBytes, randomBytes };

export interface KeyPair {
  readonly secret: Uint8Array;
  readonly pub: Uint8Array;
}

export function sha256(...parts: Uint8Array[]): Uint8Array {
  return digest(parts.length === 1 ? (parts[0] as Uint8Array) : concatBytes(...parts));
}

/** How long and free texts are named where they would be in the way: by their SHA-256 in hex. */
export function shaHex(text: string): string {
  return toHex(sha256(utf8(text)));
}

export function hmacSha256(key: Uint8Array, data: Uint8Array): Uint8Array {
  return hmac(digest, key, data);
}

/** Only for codes that other programs compute in the same way. */
export function hmacSha1(key: Uint8Array, data: Uint8Array): Uint8Array {
  return hmac(sha1, key, data);
}

/** HKDF with SHA-256. A label is the info; without a salt it is empty. */
export function hkdf(ikm: Uint8Array, info: string | Uint8Array, length = 32, salt?: Uint8Array): Uint8Array {
  return deriveKey(digest, ikm, salt, asBytes(info), length);
}

export function x25519Pair(secret: Uint8Array = randomBytes(32)): KeyPair {
  return { secret, pub: x25519.getPublicKey(secret) };
}

/** What both sides can compute. Fails when the other key is one that would make it zero. */
export function x25519Shared(secret: Uint8Array, pub: Uint8Array): Uint8Array {
  return x25519.getSharedSecret(secret, pub);
}

export function ed25519Pair(seed: Uint8Array = randomBytes(32)): KeyPair {
  return { secret: seed, pub: ed25519.getPublicKey(seed) };
}

export function ed25519Sign(message: Uint8Array, seed: Uint8Array): Uint8Array {
  return ed25519.sign(message, seed);
}

/** False as well for keys and signatures that are none. */
export function ed25519Verify(signature: Uint8Array, message: Uint8Array, pub: Uint8Array): boolean {
  try {
    return ed25519.verify(signature, message, pub, { zip215: false });
  } catch {
    return false;
  }
}

/** AES-256-GCM; the last 16 bytes are the tag. */
export function aesGcmSeal(
  key: Uint8Array,
  nonce: Uint8Array,
  plain: Uint8Array,
  aad?: Uint8Array,
): Uint8Array {
  return gcm(key, nonce, aad).encrypt(plain);
}

/** Fails on whatever wasn't sealed with the same key, nonce and additional data. */
export function aesGcmOpen(
  key: Uint8Array,
  nonce: Uint8Array,
  sealed: Uint8Array,
  aad?: Uint8Array,
): Uint8Array {
  return gcm(key, nonce, aad).decrypt(sealed);
}

/** ChaCha20-Poly1305; the last 16 bytes are the tag. */
export function chachaSeal(
  key: Uint8Array,
  nonce: Uint8Array,
  plain: Uint8Array,
  aad?: Uint8Array,
): Uint8Array {
  return chacha20poly1305(key, nonce, aad).encrypt(plain);
}

export function chachaOpen(
  key: Uint8Array,
  nonce: Uint8Array,
  sealed: Uint8Array,
  aad?: Uint8Array,
): Uint8Array {
  return chacha20poly1305(key, nonce, aad).decrypt(sealed);
}

/** Takes as long for a difference in the first byte as for one in the last. */
export function sameBytes(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false;
  let difference = 0;
  for (let index = 0; index < a.length; index++) difference |= (a[index] as number) ^ (b[index] as number);
  return difference === 0;
}

/** A whole number from 0 up to, but without, the limit; each as likely as any other. */
export function randomBelow(limit: number): number {
  // Beyond the last whole round some numbers would come up more often.
  const rounds = 2 ** 32 - (2 ** 32 % limit);
  for (;;) {
    const drawn = new DataView(randomBytes(4).buffer).getUint32(0);
    if (drawn < rounds) return drawn % limit;
  }
}

/** Letters drawn one by one, each as likely as any other. */
export function randomLetters(letters: string, count: number): string {
  return Array.from({ length: count }, () => letters[randomBelow(letters.length)]).join("");
}
