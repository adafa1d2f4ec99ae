import { readInteger } from "#core/json.ts";
import { deviceCertMsg } from "../devices/device-cert.ts";
import { ed25519Sign } from "../primitives/ed25519.ts";
import { fromBase64, readBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { mlDsa65, type PqSigKeyPair } from "../primitives/post-quantum.ts";
import { type KeyPair, shaHex } from "../primitives/primitives.ts";
import { pqSignedBy, signedBy } from "../primitives/signed-by.ts";
import type { VelmuraIdentity } from "./identity.ts";

const tag = "velmura.rotate.v1";
const none = "-";
const pqContext = "velmura/rotate/v1";

const secondsInDay = 24 * 3600;
/** How many seconds the relay waits before a move is complete. Any own device can stop it until then. */
const lanes = { fast: secondsInDay, passkey: 3 * secondsInDay, slow: 7 * secondsInDay } as const;
export type RotationLane = keyof typeof lanes;

/** What a move to new recovery words states. Keys are base64, `at` is in seconds. */
export interface RotationFields {
  readonly account: string;
  readonly seq: number;
  /** From `prevOf`. */
  readonly prev: string;
  readonly oldIdentityKey: string;
  readonly oldSigningKey: string;
  readonly oldPqHash: string;
  readonly newIdentityKey: string;
  readonly newSigningKey: string;
  readonly newPqHash: string;
  readonly lane: RotationLane;
  /** The device that asked, or "-". */
  readonly deviceId: string;
  readonly at: number;
}

export interface SignedRotation {
  readonly msg: string;
  readonly sig_old_ed: string;
  readonly sig_new_ed: string;
  readonly new_pq_sk?: string;
  readonly sig_new_pq?: string;
  readonly sig_old_pq?: string;
  readonly sig_dev?: string;
}

export interface RotationPlan {
  readonly account: string;
  readonly seq: number;
  readonly prev: string;
  readonly lane: RotationLane;
  readonly at: number;
  readonly from: VelmuraIdentity;
  readonly to: VelmuraIdentity;
  /** The account's ML-DSA key as the relay has it, in base64. */
  readonly currentPq?: string | undefined;
  readonly oldPq?: PqSigKeyPair | undefined;
  readonly newPq?: PqSigKeyPair | undefined;
  /** The device that asks, with its signing keys. */
  readonly device?: { readonly id: string; readonly keys: KeyPair } | undefined;
}

/** The statement by which an account says, with its old and its new keys, that it moves to new recovery words. */
export const rotationStatement = { lanes, pqContext, message, build, parse, verify, prevOf, pqHash };

function message(fields: RotationFields): string {
  if (!isLane(fields.lane)) throw new Error("lane");
  return [
    tag,
    fields.account.toLowerCase(),
    fields.seq,
    fields.prev,
    fields.oldIdentityKey,
    fields.oldSigningKey,
    fields.oldPqHash,
    fields.newIdentityKey,
    fields.newSigningKey,
    fields.newPqHash,
    fields.lane,
    fields.deviceId,
    fields.at,
  ].join("|");
}

/** Both identities have to hold their words, since both sign. */
function build(plan: RotationPlan): SignedRotation {
  const { from, to, currentPq, oldPq, newPq, device } = plan;
  if (currentPq && !newPq) throw new Error("the new words need an ML-DSA key");
  const newPqPub = newPq && toBase64(newPq.pk);
  const msg = message({
    account: plan.account,
    seq: plan.seq,
    prev: plan.prev,
    oldIdentityKey: toBase64(from.identityPub),
    oldSigningKey: toBase64(from.signingPub),
    oldPqHash: pqHash(currentPq),
    newIdentityKey: toBase64(to.identityPub),
    newSigningKey: toBase64(to.signingPub),
    newPqHash: pqHash(newPqPub),
    lane: plan.lane,
    deviceId: device?.id ?? none,
    at: plan.at,
  });
  const bytes = utf8(msg);
  const signPq = ({ sk }: PqSigKeyPair) => toBase64(mlDsa65.sign(sk, bytes, pqContext));
  return {
    msg,
    sig_old_ed: toBase64(from.sign(bytes)),
    sig_new_ed: toBase64(to.sign(bytes)),
    ...(newPq && newPqPub && { new_pq_sk: newPqPub, sig_new_pq: signPq(newPq) }),
    ...(oldPq && toBase64(oldPq.pk) === currentPq && { sig_old_pq: signPq(oldPq) }),
    ...(device && { sig_dev: toBase64(ed25519Sign(bytes, device.keys.secret)) }),
  };
}

/** Nothing for any other text. */
function parse(text: string): RotationFields | undefined {
  const fields = text.split("|");
  const [
    magic,
    account = "",
    seqText,
    prev = "",
    oldIdentityKey = "",
    oldSigningKey = "",
    oldPqHash = "",
    newIdentityKey = "",
    newSigningKey = "",
    newPqHash = "",
    lane = "",
    deviceId = "",
    atText,
  ] = fields;
  const seq = readInteger(seqText);
  const at = readInteger(atText);
  if (fields.length !== 13 || magic !== tag || !isLane(lane)) return undefined;
  if (seq === undefined || seq < 1 || at === undefined) return undefined;
  return {
    account,
    seq,
    prev,
    oldIdentityKey,
    oldSigningKey,
    oldPqHash,
    newIdentityKey,
    newSigningKey,
    newPqHash,
    lane,
    deviceId,
    at,
  };
}

/**
 * Checks the signatures of the old and the new Ed25519 key, and the device's when `devicePub` is given. The new
 * ML-DSA key's signature is slow to check, so only `pq` does that. The old ML-DSA key's is left to the caller, who
 * has that key.
 */
function verify(
  signed: { readonly [Field in keyof SignedRotation]?: unknown },
  { devicePub, pq = false }: { devicePub?: string | undefined; pq?: boolean } = {},
): boolean {
  const { msg, sig_old_ed, sig_new_ed, sig_dev, new_pq_sk, sig_new_pq } = signed;
  const fields = typeof msg === "string" ? parse(msg) : undefined;
  if (!fields) return false;
  const bytes = utf8(msg as string);
  if (!signedBy(fields.oldSigningKey, sig_old_ed, bytes)) return false;
  if (!signedBy(fields.newSigningKey, sig_new_ed, bytes)) return false;
  const asked = fields.deviceId !== none && devicePub !== undefined;
  if (asked && !signedBy(devicePub, sig_dev, bytes)) return false;

  if (fields.newPqHash === none) return true;
  const newPq = readBase64(new_pq_sk);
  if (!newPq || deviceCertMsg.hex(newPq) !== fields.newPqHash) return false;
  return !pq || pqSignedBy(new_pq_sk, sig_new_pq, bytes, pqContext);
}

/** The link to the previous statement: its hash, or "genesis" for the first. */
function prevOf(text: string | undefined): string {
  return text === undefined ? "genesis" : shaHex(text);
}

function pqHash(pubB64: string | undefined): string {
  return pubB64 ? deviceCertMsg.hex(fromBase64(pubB64)) : none;
}

function isLane(name: string): name is RotationLane {
  return Object.hasOwn(lanes, name);
}
