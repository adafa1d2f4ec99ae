import { orNone } from "#core/or-none.ts";
import { ed25519Verify } from "../primitives/ed25519.ts";
import { toBase64 } from "../primitives/encoding.ts";
import { mlDsa65, type PqSigKeyPair } from "../primitives/post-quantum.ts";
import { pqKat } from "../primitives/pq-self-test.ts";
import type { PqProof, VelmuraIdentity } from "./identity.ts";

const ctxSpk = "velmura/spk/1/v1";
/** The context under which all post-quantum prekeys are signed, whatever their number. */
const ctxPqSpk = "velmura/pq-spk/2/v1";

type SpkRefusal = "spk_unverifiable" | "spk_sig_bad" | "spk_pq_sig_missing" | "spk_pq_sig_bad";

interface SpkClaim {
  readonly spk: Uint8Array;
  readonly signature?: Uint8Array | undefined;
  readonly pqSignature?: Uint8Array | undefined;
}

/** The account's post-quantum signature, which stands beside the classical one. */
export const pqAuth = { ctxSpk, ctxPqSpk, keyPair, payload, checkSpk };

/** Undefined on a linked device, and when the post-quantum self-test has failed. */
async function keyPair(identity: VelmuraIdentity): Promise<PqSigKeyPair | undefined> {
  if (!(await pqKat.run()).ok) return undefined;
  return orNone(() => mlDsa65.keygenFromSeed(identity.pqSigningSeed()));
}

async function payload(identity: VelmuraIdentity, spk: Uint8Array): Promise<PqProof | undefined> {
  const pair = await keyPair(identity);
  return (
    pair && {
      pq_signing_key: toBase64(pair.pk),
      spk_pq_signature: toBase64(mlDsa65.sign(pair.sk, spk, ctxSpk)),
    }
  );
}

/** Why a peer's signed prekey isn't to be used; nothing when it is good. */
async function checkSpk(
  { spk, signature, pqSignature }: SpkClaim,
  keys: { ed?: Uint8Array | undefined; pq?: Uint8Array | undefined },
): Promise<SpkRefusal | undefined> {
  if (!keys.ed || !signature) return "spk_unverifiable";
  if (!ed25519Verify(signature, spk, keys.ed)) return "spk_sig_bad";
  if (!keys.pq) return undefined;
  if (!pqSignature) return "spk_pq_sig_missing";
  if (!(await pqKat.run()).ok) return undefined;
  return mlDsa65.verify(keys.pq, spk, pqSignature, ctxSpk) ? undefined : "spk_pq_sig_bad";
}
