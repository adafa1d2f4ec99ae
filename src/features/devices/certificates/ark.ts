import type { AppState } from "#core/hall.ts";
import { readJsonObject } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { mlKem1024 } from "#crypto/primitives/post-quantum.ts";
import { randomBytes, x25519Pair } from "#crypto/primitives/primitives.ts";

/** The public halves of the keys that all of an account's devices share, as its device list names them. */
export interface Ark {
  readonly epoch: number;
  readonly x: string;
  readonly kem: Uint8Array;
}

export async function readArk({ secureStore }: AppState): Promise<Ark | undefined> {
  const stored = readJsonObject((await secureStore.ark.read()) ?? "");
  if (!stored) return undefined;
  const seeds = new JsonObject(stored);
  return arkOf(seeds.integer("epoch"), fromBase64(seeds.text("x")), fromBase64(seeds.text("kem")));
}

/** Takes the place of the one before, so that a device that left can't open what is sealed from now on. */
export async function makeArk({ secureStore }: AppState, epoch: number): Promise<Ark> {
  const x = randomBytes(32);
  const kem = randomBytes(64);
  await secureStore.ark.save(JSON.stringify({ epoch, x: toBase64(x), kem: toBase64(kem) }));
  return arkOf(epoch, x, kem);
}

function arkOf(epoch: number, x: Uint8Array, kem: Uint8Array): Ark {
  return { epoch, x: toBase64(x25519Pair(x).pub), kem: mlKem1024.keygenFromSeed(kem).ek };
}
