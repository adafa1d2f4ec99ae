import { chacha20poly1305 } from "@noble/ciphers/chacha.js";
import { hmac } from "@noble/hashes/hmac.js";
import { sha1 } from "@noble/hashes/legacy.js";
import { concatBytes, randomBytes } from "@noble/hashes/utils.js";
import { machine } from "#machine-primitives";
import { asBytes, toHex, utf8 } from "./encoding.ts";
import { refuse, sodium } from "./sodium.ts";

export { concatBytes, randomBytes };

const noBytes = new Uint8Array();

export interface KeyPair {
  readonly secret: Uint8Array;
  readonly pub: Uint8Array;
}

export function sha256(...parts: Uint8Array[]): Uint8Array {
  return machine.sha256(parts.length === 1 ? (parts[0] as Uint8Array) : concatBytes(...parts));
}

/** The SHA-256 of a text, in hex. Signed statements use it for long or free-form fields. */
export function shaHex(text: string): string {
  return toHex(sha256(utf8(text)));
}

export function hmacSha256(key: Uint8Array, data: Uint8Array): Uint8Array {
  // The first step of HKDF is plain HMAC, which this build of libsodium has under no other name.
  const [tag] = sodium("kdf_hkdf_sha256_extract", key, data) ?? refuse("HMAC failed");
  return tag;
}

/** SHA-1 is here only for one-time codes, whose standard prescribes it. */
export function hmacSha1(key: Uint8Array, data: Uint8Array): Uint8Array {
  return hmac(sha1, key, data);
}

/** HKDF with SHA-256 (RFC 5869), written from HMAC since the one of Node.js refuses an info above 1,024 bytes. */
export function hkdf(ikm: Uint8Array, info: string | Uint8Array, length = 32, salt?: Uint8Array): Uint8Array {
  if (length > 255 * 32) throw new Error("HKDF length");
  const key = hmacSha256(salt ?? noBytes, ikm);
  const label = asBytes(info);
  const derived = new Uint8Array(length);
  let block: Uint8Array = noBytes;
  for (let at = 0; at < length; at += 32) {
    block = hmacSha256(key, concatBytes(block, label, Uint8Array.of(at / 32 + 1)));
    derived.set(block.subarray(0, length - at), at);
  }
  key.fill(0);
  return derived;
}

export function x25519Pair(secret: Uint8Array = randomBytes(32)): KeyPair {
  const [pub] = sodium("scalarmult_base", secret) ?? refuse("X25519 key size");
  return { secret, pub };
}

/** The secret that both sides can compute. Fails for a public key of low order, which would make it zero. */
export function x25519Shared(secret: Uint8Array, pub: Uint8Array): Uint8Array {
  const [shared] = sodium("scalarmult", secret, pub) ?? refuse("not an X25519 key");
  return shared;
}

/** AES-256-GCM; the last 16 bytes are the tag. */
export function aesGcmSeal(
  key: Uint8Array,
  nonce: Uint8Array,
  plain: Uint8Array,
  aad?: Uint8Array,
): Uint8Array {
  return machine.aesGcmSeal(aes256(key), nonce, plain, aad);
}

/** Fails on whatever wasn't sealed with the same key, nonce and additional data. */
export function aesGcmOpen(
  key: Uint8Array,
  nonce: Uint8Array,
  sealed: Uint8Array,
  aad?: Uint8Array,
): Uint8Array {
  return machine.aesGcmOpen(aes256(key), nonce, sealed, aad);
}

/** A shorter key would silently select AES-128 or AES-192. */
function aes256(key: Uint8Array): Uint8Array {
  return key.length === 32 ? key : refuse("AES-256 key size");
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
  // Draws above the largest multiple of the limit are rejected: they would bias the result.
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
