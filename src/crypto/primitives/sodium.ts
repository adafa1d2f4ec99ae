import type { Libsodium } from "libsodium";

let loading: Promise<void> | undefined;
let loaded: Libsodium | undefined;

/**
 * Loads libsodium, in WebAssembly, which computes X25519, Ed25519, ML-KEM-768 and HMAC. A program waits for
 * this once, before it uses its first key; from then on every operation is synchronous.
 */
export function loadSodium(): Promise<void> {
  loading ??= import("libsodium").then(async ({ default: load }) => {
    const getRandomValue = () => crypto.getRandomValues(new Uint32Array(1))[0] as number;
    const library = await load({ getRandomValue });
    if (library._sodium_init() < 0) throw new Error("libsodium did not start");
    loaded = library;
  });
  return loading;
}

/**
 * The C functions that we call, with the size in bytes of each result and of each input, in the order of their
 * parameters. C reads that many bytes whatever it is given, so `sodium` checks them.
 */
const functions = {
  scalarmult_base: { gives: [32], takes: [32] },
  scalarmult: { gives: [32], takes: [32, 32] },
  sign_seed_keypair: { gives: [32, 64], takes: [32] },
  sign_detached: { gives: [64], takes: ["null", "message", 64] },
  sign_verify_detached: { gives: [], takes: [64, "message", 32] },
  kdf_hkdf_sha256_extract: { gives: [32], takes: ["bytes", "bytes"] },
  hash_sha3256: { gives: [32], takes: ["message"] },
  kem_mlkem768_seed_keypair: { gives: [1184, 2400], takes: [64] },
  kem_mlkem768_enc_deterministic: { gives: [1088, 32], takes: [1184, 32] },
  kem_mlkem768_dec: { gives: [32], takes: [1088, 2400] },
} as const satisfies Record<string, Signature>;

interface Signature {
  gives: readonly number[];
  /**
   * "bytes" and a "message" have any length, which is passed after their address, in 32 and in 64 bits. A "null" is a
   * pointer that we leave out.
   */
  takes: readonly (number | "bytes" | "message" | "null")[];
}

type Name = keyof typeof functions;
type Inputs<Takes> = { [Index in keyof Takes]: Takes[Index] extends "null" ? null : Uint8Array };
type Results<Gives> = { [Index in keyof Gives]: Uint8Array };

/** Calls `crypto_<name>`. Gives nothing when an input has the wrong size or the function refuses it. */
export function sodium<N extends Name>(
  name: N,
  ...inputs: Inputs<(typeof functions)[N]["takes"]> & readonly (Uint8Array | null)[]
) {
  return call(name, inputs) as Results<(typeof functions)[N]["gives"]> | undefined;
}

/** Copies the inputs into the library's memory and the results out of it, and wipes both there. */
function call(name: Name, inputs: readonly (Uint8Array | null)[]): readonly Uint8Array[] | undefined {
  if (!loaded) throw new Error("a key was used before `loadSodium` had finished");
  const { gives, takes }: Signature = functions[name];
  if (takes.some((size, index) => typeof size === "number" && inputs[index]?.length !== size))
    return undefined;

  const sizes = [...gives, ...inputs.map((input) => input?.length ?? 0)];
  const total = sizes.reduce((sum, size) => sum + size);
  const start = loaded._malloc(total);
  if (start === 0) throw new Error("libsodium is out of memory");
  const memory = loaded.HEAPU8;
  let end = start;
  const reserve = (size: number) => {
    end += size;
    return end - size;
  };
  try {
    const results = gives.map((size) => ({ at: reserve(size), size }));
    const args = results.map(({ at }) => at);
    for (const [index, input] of inputs.entries()) {
      const at = input ? reserve(input.length) : 0;
      args.push(at);
      if (!input) continue;
      memory.set(input, at);
      if (takes[index] === "bytes") args.push(input.length);
      // 64 bits are passed as two halves.
      if (takes[index] === "message") args.push(input.length, 0);
    }
    if (loaded[`_crypto_${name}`]?.(...args) !== 0) return undefined;
    return results.map(({ at, size }) => memory.slice(at, at + size));
  } finally {
    memory.fill(0, start, end);
    loaded._free(start);
  }
}

/** For `sodium(…) ?? refuse("why")`, where a refusal is an error. */
export function refuse(why: string): never {
  throw new Error(why);
}
