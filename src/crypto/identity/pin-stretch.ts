import { argon2id as argon2 } from "@noble/hashes/argon2.js";

/** PBKDF2 with HMAC-SHA-256, 32 bytes: makes each guess at a short PIN expensive. */
export async function stretchPin(pin: Uint8Array, salt: Uint8Array, iterations: number): Promise<Uint8Array> {
  const key = await crypto.subtle.importKey("raw", pin as BufferSource, "PBKDF2", false, ["deriveBits"]);
  const how = { name: "PBKDF2", hash: "SHA-256", salt: salt as BufferSource, iterations };
  return new Uint8Array(await crypto.subtle.deriveBits(how, key, 256));
}

export interface Argon2Job {
  readonly secret: Uint8Array;
  readonly salt: Uint8Array;
  /** In KiB. */
  readonly memory: number;
  readonly iterations: number;
  readonly parallelism: number;
}

/** Takes about a fifth of a second on an ordinary computer. */
export const argon2Cost = { memory: 19_456, iterations: 2, parallelism: 1 };

/** Runs Argon2id off the caller's thread. */
export interface Stretcher {
  argon2id(job: Argon2Job): Promise<Uint8Array>;
}

/** Argon2id, 32 bytes. It costs memory as well as time, which blunts special cracking hardware. */
export function argon2id({ secret, salt, memory, iterations, parallelism }: Argon2Job): Uint8Array {
  return argon2(secret, salt, { m: memory, t: iterations, p: parallelism, dkLen: 32 });
}
