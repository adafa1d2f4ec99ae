import { pbkdf2 } from "@noble/hashes/pbkdf2.js";
import { sha512 } from "@noble/hashes/sha2.js";
import { fromBase64, toBase64, toHex, utf8 } from "../primitives/encoding.ts";
import { concatBytes, hkdf } from "../primitives/primitives.ts";

/** Thousands of rounds lie behind a seed, so those in use are kept until `forgetSeed`. */
const seeds = new Map<string, Uint8Array>();
const seedsKept = 4;

/** The BIP-39 seed of the words exactly as they are written, spaces at both ends apart. */
export function seedOf(words: string): Uint8Array {
  const phrase = words.trim();
  const kept = seeds.get(phrase);
  if (kept) return kept;
  if (seeds.size === seedsKept) forgetSeed();
  const seed = pbkdf2(sha512, utf8(phrase), utf8("mnemonic"), { c: 2048, dkLen: 64 });
  seeds.set(phrase, seed);
  return seed;
}

export function forgetSeed(): void {
  for (const seed of seeds.values()) seed.fill(0);
  seeds.clear();
}

export function deriveBackupKey(words: string): string {
  return toBase64(hkdf(seedOf(words), "velmura/backup/v1"));
}

/** Opens only together with the share that the relay gives out for the right PIN. */
export function deriveBackupKeyV2(words: string, share: string): string {
  return withShare(deriveBackupKey(words), share);
}

/** Joins the key that the words make alone with the share that the relay gives out for the right PIN. */
export function withShare(key: string, share: string): string {
  const shareBytes = fromBase64(share);
  if (shareBytes.length !== 32) throw new Error("backup share must be 32 bytes");
  return toBase64(hkdf(concatBytes(fromBase64(key), shareBytes), "velmura/backup/v2"));
}

export function deriveCloudSeed(words: string): Uint8Array {
  return hkdf(seedOf(words), "velmura/cloud/sign/v1");
}

export function deriveDbKey(words: string): string {
  return toHex(hkdf(seedOf(words), "velmura/db/v1"));
}
