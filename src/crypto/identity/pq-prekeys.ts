import { orNone } from "#core/or-none.ts";
import { ed25519Verify } from "../primitives/ed25519.ts";
import { fromBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import {
  type MlKemNativeKem,
  mlDsa65,
  mlKem768,
  mlKem1024,
  type PqKeyPair,
} from "../primitives/post-quantum.ts";
import { pqKat } from "../primitives/pq-self-test.ts";
import { concatBytes } from "../primitives/primitives.ts";
import type { PqSignedPreKey, VelmuraIdentity } from "./identity.ts";
import { pqAuth } from "./pq-auth.ts";

/** The one that the relay hands out. Number 1, which is smaller, is still opened. */
const published = 2;

/** A peer's post-quantum prekey whose signatures were checked. */
export interface PeerPq {
  readonly ek: Uint8Array;
  readonly kem: MlKemNativeKem;
}

/** Why a peer's prekey isn't used. */
type PqPreKeyRefusal =
  "pq_unverifiable" | "pq_ek_size" | "pq_sig_bad" | "pq_sig_pq_missing" | "pq_sig_pq_bad" | "pq_prekey_bad";

type Log = (event: PqPreKeyRefusal, fields?: Record<string, string | number>) => void;

/** The account's post-quantum prekeys: made again from its ring whenever they are needed, never stored. */
export const pqPrekey = { keyPair, publishPayload, peerEk, signedMessage };

async function keyPair(identity: VelmuraIdentity, keyId = published): Promise<PqKeyPair | undefined> {
  if (!(await pqKat.run()).ok) return undefined;
  return orNone(() => kemOf(keyId).keygenFromSeed(identity.pqPreKeySeed(keyId)));
}

/** Nothing on a linked device, which can't sign for the account. */
async function publishPayload(identity: VelmuraIdentity): Promise<PqSignedPreKey | undefined> {
  const pair = await keyPair(identity);
  if (!pair || !identity.isHolder) return undefined;
  const message = signedMessage(published, pair.ek);
  const signing = await pqAuth.keyPair(identity);
  return {
    key_id: published,
    alg: "ml-kem-1024",
    public_key: toBase64(pair.ek),
    signature: toBase64(identity.sign(message)),
    ...(signing && { pq_signature: toBase64(mlDsa65.sign(signing.sk, message, pqAuth.ctxPqSpk)) }),
  };
}

/** Reads the prekey that a peer published. What is wrong with it is told to `log`. */
async function peerEk(
  payload: { readonly [field: string]: unknown } | undefined,
  keys: { ed?: Uint8Array | undefined; pq?: Uint8Array | undefined },
  log: Log,
): Promise<PeerPq | undefined> {
  if (!payload || !(await pqKat.run()).ok) return undefined;
  if (keys.ed?.length !== 32) return refuse("pq_unverifiable");
  try {
    const ek = bytesOf(payload, "public_key");
    const signature = bytesOf(payload, "signature");
    const keyId = keyIdOf(payload);
    const kem = kemOf(keyId);
    if ((keyId !== 1 && keyId !== 2) || ek.length !== kem.params.ekBytes) {
      return refuse("pq_ek_size", { n: ek.length, id: keyId });
    }
    const message = signedMessage(keyId, ek);
    if (!ed25519Verify(signature, message, keys.ed)) return refuse("pq_sig_bad");
    if (keys.pq) {
      if (typeof payload.pq_signature !== "string") return refuse("pq_sig_pq_missing");
      const pqSignature = bytesOf(payload, "pq_signature");
      if (!mlDsa65.verify(keys.pq, message, pqSignature, pqAuth.ctxPqSpk)) return refuse("pq_sig_pq_bad");
    }
    return { ek, kem };
  } catch (error) {
    return refuse("pq_prekey_bad", { e: String(error) });
  }

  function refuse(...why: Parameters<Log>): undefined {
    log(...why);
  }
}

function kemOf(keyId: number): MlKemNativeKem {
  return keyId === 1 ? mlKem768 : mlKem1024;
}

function signedMessage(keyId: number, ek: Uint8Array): Uint8Array {
  return concatBytes(utf8(`velmura/pq-spk/${keyId}/v1`), ek);
}

function bytesOf(payload: { readonly [field: string]: unknown }, field: string): Uint8Array {
  const text = payload[field];
  if (typeof text !== "string") throw new Error(`${field} is no text`);
  return fromBase64(text);
}

/** The oldest published prekeys have no number. */
function keyIdOf(payload: { readonly [field: string]: unknown }): number {
  const keyId = payload.key_id ?? 1;
  if (typeof keyId !== "number") throw new Error("key_id is no number");
  return Math.trunc(keyId);
}
