import type { VelmuraIdentity } from "../identity/identity.ts";
import { type PeerPq, pqPrekey } from "../identity/pq-prekeys.ts";
import { fromBase64, toBase64 } from "../primitives/encoding.ts";
import { mlKem768, mlKem1024 } from "../primitives/post-quantum.ts";
import { pqKat } from "../primitives/pq-self-test.ts";
import { x25519Pair } from "../primitives/primitives.ts";
import type { Envelope } from "./envelope.ts";
import { DoubleRatchet } from "./ratchet.ts";
import { RatchetSession } from "./session.ts";
import { answerAgreement, mixKemSecret, startAgreement } from "./x3dh.ts";

const agreementLabel = "velmura/x3dh/v1";
const kemLabel = "velmura/pqxdh/v1";

/** The keys that a peer published. Whether they really are the peer's was checked before. */
export interface PeerPrekeys {
  readonly identity: Uint8Array;
  readonly signed: Uint8Array;
  /** The signed prekey is that of one device, not the account's. */
  readonly ofDevice?: boolean;
  readonly oneTime?: { readonly id: number; readonly pub: Uint8Array } | undefined;
  readonly pq?: PeerPq | undefined;
}

/** Starts a session with an account's published keys. Without post-quantum ones it is made all the same. */
export async function initiate(
  identity: VelmuraIdentity,
  theirs: PeerPrekeys,
  now: number,
): Promise<RatchetSession> {
  const { ofDevice: dspk = false, oneTime, signed } = theirs;
  const ephemeral = x25519Pair();
  const agreed = startAgreement(agreementLabel, identity.identityKeyPair(), ephemeral, {
    identity: theirs.identity,
    signed,
    oneTime: oneTime?.pub,
  });
  const pq = await usable(theirs.pq);
  const kem = pq?.kem.encaps(pq.ek);
  const sharedKey = kem ? mixKemSecret(kemLabel, agreed, kem.ss) : agreed;
  const ratchet = DoubleRatchet.initSender(sharedKey, signed, { pq: pq?.kem === mlKem1024 });
  const ik = toBase64(identity.identityPub);
  const ek = toBase64(ephemeral.pub);
  const pqct = kem && toBase64(kem.ct);
  return RatchetSession.started(1, ratchet, { ik, ek, spk: 1, otk: oneTime?.id ?? null, dspk, pqct }, now);
}

/**
 * Makes the session that a peer started, and opens its first message. Anybody can write an envelope in
 * anybody's name: `ik` is the key that its sender has, for the caller to compare with the one that it knows.
 */
export async function respond(
  identity: VelmuraIdentity,
  envelope: Envelope,
): Promise<{ ik: string; plaintext: Uint8Array; session: RatchetSession }> {
  if (envelope.type !== "pkm") throw new Error("not a prekey message");
  const { fields, message } = envelope;
  const ik = fields.text("ik");
  const ek = fields.text("ek");
  const otk = fields.integerOrNone("otk");
  const pqct = fields.textOrNone("pqct");
  const signed =
    fields.get("dspk") === true ? identity.deviceSignedPreKeyPair() : identity.signedPreKeyPair();
  const own = {
    identity: identity.identityKeyPair(),
    signed,
    oneTime: otk === undefined ? undefined : identity.oneTimePreKeyPair(otk),
  };
  const agreed = answerAgreement(agreementLabel, own, fromBase64(ik), fromBase64(ek));
  const secret = pqct === undefined ? undefined : await kemSecret(identity, fromBase64(pqct));
  const sharedKey = secret ? mixKemSecret(kemLabel, agreed, secret) : agreed;
  const pq = secret !== undefined && message.h.pqk !== undefined;
  const ratchet = DoubleRatchet.initReceiver(sharedKey, signed, { pq });
  const plaintext = ratchet.decrypt(message);
  return { ik, plaintext, session: RatchetSession.answered(1, ratchet, ek) };
}

async function usable(pq: PeerPq | undefined): Promise<PeerPq | undefined> {
  if (!pq || pq.ek.length !== pq.kem.params.ekBytes) return undefined;
  return (await pqKat.run()).ok ? pq : undefined;
}

/** The size of the ciphertext tells which of this account's prekeys it is for. */
async function kemSecret(identity: VelmuraIdentity, ciphertext: Uint8Array): Promise<Uint8Array> {
  const kems = [mlKem768, mlKem1024];
  const index = kems.findIndex(({ params }) => params.ctBytes === ciphertext.length);
  const kem = kems[index];
  if (!kem) throw new Error(`pq_ct_size: ${ciphertext.length}`);
  const pair = await pqPrekey.keyPair(identity, index + 1);
  if (!pair) throw new Error("pq_unavailable: peer used PQ, this device cannot");
  return kem.decaps(ciphertext, pair.dk);
}
