import { argon2id as argon2 } from "@noble/hashes/argon2.js";

/** PBKDF2 with HMAC-SHA-256 to 32 bytes: makes each guess of a short PIN dear. */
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

/** What a fifth of a second buys on an ordinary computer. */
export const argon2Cost = { memory: 19_456, iterations: 2, parallelism: 1 };

/** Whoever runs Argon2id where nobody has to wait for it. */
export interface Stretcher {
  argon2id(job: Argon2Job): Promise<Uint8Array>;
}

/** Argon2id to 32 bytes: dear in memory too, which those who guess with special hardware lack. */
export function argon2id({ secret, salt, memory, iterations, parallelism }: Argon2Job): Uint8Array {
  return argon2(secret, salt, { m: memory, t: iterations, p: parallelism, dkLen: 32 });
}
