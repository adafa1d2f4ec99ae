import { deviceCertMsg } from "../devices/device-cert.ts";
import { fromBase64, toBase64 } from "../primitives/encoding.ts";
import { mlKem1024 } from "../primitives/post-quantum.ts";
import { type KeyPair, shaHex, x25519Pair } from "../primitives/primitives.ts";
import type { Envelope } from "./envelope.ts";
import { DoubleRatchet } from "./ratchet.ts";
import { RatchetSession } from "./session.ts";
import { answerAgreement, mixKemSecret, startAgreement } from "./x3dh.ts";

const agreementLabel = "velmura/x3dh/v2";
const { ekBytes, ctBytes } = mlKem1024.params;

/** A signed certificate as it is published. `msg` is its text. */
export interface CertObject {
  readonly msg?: unknown;
  readonly [field: string]: unknown;
}

/** A peer's device: the keys that its certificate names, and the hash of that certificate. */
export interface PeerDevice {
  readonly certHash: string;
  readonly identity: Uint8Array;
  readonly signed: Uint8Array;
  readonly kem: Uint8Array;
}

/** This device's keys, and the hashes of the certificates that it has had. */
export interface OwnDevice {
  readonly certHashes: ReadonlySet<string>;
  readonly identity: KeyPair;
  readonly signed: KeyPair;
  readonly kemSecret: Uint8Array;
}

/** Starts a session that only two certified devices can have: both certificates go into its key. */
export function initiateV2(
  cert: CertObject,
  identity: KeyPair,
  theirs: PeerDevice,
  now: number,
): RatchetSession {
  if (theirs.kem.length !== ekBytes) throw new Error("v2_dkem");
  if (theirs.identity.length !== 32 || theirs.signed.length !== 32) throw new Error("v2_keys");
  if (!/^[0-9a-f]{64}$/.test(theirs.certHash)) throw new Error("v2_rch");
  const ik = toBase64(identity.pub);
  const { certMsg } = readCert(cert, ik);

  const ephemeral = x25519Pair();
  const agreed = startAgreement(agreementLabel, identity, ephemeral, theirs);
  const { ct, ss } = mlKem1024.encaps(theirs.kem);
  const sharedKey = mixKemSecret(kemLabel(certMsg, theirs.certHash), agreed, ss);
  const ratchet = DoubleRatchet.initSender(sharedKey, theirs.signed, { pq: true });
  const v2 = { dc: { ...cert }, rch: theirs.certHash };
  const ek = toBase64(ephemeral.pub);
  const pending = { ik, ek, spk: 1, otk: null, dspk: false, pqct: toBase64(ct), v2 };
  return RatchetSession.started(2, ratchet, pending, now);
}

/**
 * Makes the session that a peer's device started. `trusts` says whether its certificate is the peer's, and is asked only once it is certain that
 * the envelope is from the device which the certificate names.
 */
export async function respondV2(
  own: OwnDevice,
  envelope: Envelope,
  trusts: (cert: CertObject) => boolean | Promise<boolean>,
): Promise<{ certMsg: string; plaintext: Uint8Array; session: RatchetSession }> {
  const { fields } = envelope;
  if (envelope.type !== "pkm" || envelope.prekeyVersion !== 2) throw new Error("v2_not");
  const rch = fields.get("rch");
  if (typeof rch !== "string" || !own.certHashes.has(rch)) throw new Error("v2_rch");
  const { cert, certMsg, deviceId, ik } = readCert(fields.get("dc"), fields.get("ik"));
  if (fields.get("sdev") !== deviceId) throw new Error("v2_sdev");

  const pqct = fields.get("pqct");
  if (typeof pqct !== "string") throw new Error("v2_no_pq");
  const ciphertext = fromBase64(pqct);
  if (ciphertext.length !== ctBytes) throw new Error(`pq_ct_size: ${ciphertext.length}`);
  const { message } = envelope;
  if (message.h.pqk === undefined) throw new Error("v2_no_pq_ratchet");
  const ek = fields.text("ek");
  const identity = fromBase64(ik);
  const ephemeral = fromBase64(ek);
  if (identity.length !== 32 || ephemeral.length !== 32) throw new Error("v2_keys");

  const agreed = answerAgreement(agreementLabel, own, identity, ephemeral);
  const secret = mlKem1024.decaps(ciphertext, own.kemSecret);
  const sharedKey = mixKemSecret(kemLabel(certMsg, rch), agreed, secret);
  const ratchet = DoubleRatchet.initReceiver(sharedKey, own.signed, { pq: true });
  const plaintext = ratchet.decrypt(message);
  if (!(await trusts(cert))) throw new Error("v2_untrusted");
  return { certMsg, plaintext, session: RatchetSession.answered(2, ratchet, ek) };
}

/** Fails unless the certificate names this very identity key. */
function readCert(cert: unknown, ik: unknown) {
  const certMsg = (cert as CertObject | undefined)?.msg;
  if (typeof certMsg !== "string") throw new Error("v2_cert");
  const parts = deviceCertMsg.parseCert(certMsg);
  if (!parts || parts.identityKey !== ik) throw new Error("v2_cert_dik");
  return { cert: cert as CertObject, certMsg, deviceId: parts.deviceId, ik: parts.identityKey };
}

/** The hash of the starting side's certificate comes first. */
function kemLabel(certMsg: string, recipientHash: string): string {
  return `velmura/pqxdh/v2${shaHex(certMsg)}${recipientHash}`;
}
