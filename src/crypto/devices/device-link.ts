import { asObject, readInteger } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { deviceKeysOf, VelmuraIdentity } from "../identity/identity.ts";
import { ed25519Pair } from "../primitives/ed25519.ts";
import { b64u, fromBase64, readBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { mlKem1024 } from "../primitives/post-quantum.ts";
import { sha256, shaHex } from "../primitives/primitives.ts";
import { signedBy } from "../primitives/signed-by.ts";
import { deviceCertMsg } from "./device-cert.ts";
import { deviceSpk } from "./device-spk.ts";

const version = 3;
const labels = ["Android phone", "iPhone", "Mac", "Windows PC", "Linux PC", "Browser"];
const otherLabel = "Device";
/** How many leading fields of a certificate identify the device. The epoch and the times follow them. */
const namingFields = 8;

/** What a new device shows of itself. Keys are base64 where they travel as such. */
export interface LinkOffer {
  readonly did: string;
  readonly dsk: string;
  readonly dik: string;
  readonly dspk: string;
  /** ML-KEM-1024. */
  readonly dkem: Uint8Array;
  readonly label: string;
}

/** How an account's other devices name this one, signed by the account. */
export interface SignedLabel {
  readonly label: string;
  readonly signature: string;
  readonly spk_sig: string;
}

/** What a device that holds the recovery words sends to the new device. */
export interface LinkHandOver {
  readonly account: string;
  readonly identity: VelmuraIdentity;
  readonly pqSigPub?: string | undefined;
  readonly record: SignedLabel;
  readonly cert: { readonly msg: string; readonly sig_ed: string; readonly sig_pq?: string | undefined };
  readonly ark?: Readonly<Record<string, unknown>> | undefined;
  /** Settings of the account that the new device starts with. */
  readonly settings: Readonly<Record<string, unknown>>;
}

export interface LinkedPayload {
  readonly identity: VelmuraIdentity;
  /** What the device keeps in place of the words. */
  readonly store: string;
  readonly cert: Readonly<Record<string, unknown>>;
  readonly ark?: Readonly<Record<string, unknown>> | undefined;
}

/** What a holder sent, or the relay passed on, isn't for this device. */
export class LinkRefusal extends Error {
  override readonly name = "LinkRefusal";
}

/** Lets a new device into an account without ever showing it the twelve words. */
export const linkV3 = {
  offerFor,
  encodeOffer,
  parseOffer,
  certMessage,
  recordLabel,
  recordMessage,
  payload,
  accept,
  ownCert,
  identityOf,
  loginMessage,
  deviceIdOf,
};

/** Names a device by its signing key. */
function deviceIdOf(dsk: Uint8Array): string {
  return b64u(sha256(dsk).subarray(0, 9));
}

function offerFor(deviceSeed: Uint8Array, label: string): LinkOffer {
  const dsk = ed25519Pair(deviceSeed).pub;
  const { dik, dspk, kemSeed } = deviceKeysOf(deviceSeed);
  return {
    did: deviceIdOf(dsk),
    dsk: toBase64(dsk),
    dik: toBase64(dik),
    dspk: toBase64(dspk),
    dkem: mlKem1024.keygenFromSeed(kemSeed).ek,
    label: knownLabel(label),
  };
}

/** Send exactly this text: the code that the device shows carries its hash. */
function encodeOffer({ did, dsk, dik, dspk, dkem, label }: LinkOffer): string {
  return JSON.stringify({ v: version, did, dsk, dik, dspk, dkem: toBase64(dkem), label });
}

/** Nothing unless it is the offer whose hash the scanned code carried. */
function parseOffer(text: string, fingerprint: string): LinkOffer | undefined {
  if (shaHex(text) !== fingerprint.toLowerCase()) return undefined;
  try {
    const json = new JsonObject(JSON.parse(text));
    const did = json.text("did");
    const dsk = json.text("dsk");
    const dik = json.text("dik");
    const dspk = json.text("dspk");
    const dkem = fromBase64(json.text("dkem"));
    const sound =
      json.get("v") === version &&
      [dsk, dik, dspk].every((key) => fromBase64(key).length === 32) &&
      dkem.length === mlKem1024.params.ekBytes &&
      did === deviceIdOf(fromBase64(dsk));
    return sound ? { did, dsk, dik, dspk, dkem, label: knownLabel(json.get("label")) } : undefined;
  } catch {
    return undefined;
  }
}

function certMessage(account: string, offer: LinkOffer, issuedAt: number, identityEpoch: number): string {
  const { did, dsk, dik, dspk, dkem } = offer;
  const keys = { deviceId: did, dsk, dik, dspk, dkem };
  return deviceCertMsg.cert({ account, ...keys, role: "linked", issuedAt, identityEpoch });
}

function recordLabel({ label }: Pick<LinkOffer, "label">): string {
  return `${label} (linked)`;
}

function recordMessage(offer: LinkOffer): Uint8Array {
  return recordStatement(offer, recordLabel(offer));
}

function payload({ account, identity, pqSigPub, record, cert, ark, settings }: LinkHandOver) {
  const { label, signature, spk_sig } = record;
  const { msg, sig_ed, sig_pq } = cert;
  return {
    ...settings,
    v: version,
    ...accountPart(account, identity),
    ...(pqSigPub && { pq_sig_pub: pqSigPub }),
    record: { label, signature, spk_sig },
    cert: { msg, sig_ed, ...(sig_pq && { sig_pq }) },
    ...(ark && { ark }),
  };
}

/** Whatever isn't for this device, or wasn't vouched for by the account, is a `LinkRefusal`. */
function accept(received: unknown, offer: LinkOffer): LinkedPayload {
  try {
    return accepted(new JsonObject(received), offer);
  } catch (error) {
    if (error instanceof LinkRefusal) throw error;
    throw new LinkRefusal(`malformed: ${error instanceof Error ? error.name : typeof error}`);
  }
}

function accepted(json: JsonObject, offer: LinkOffer): LinkedPayload {
  if (json.get("v") !== version) throw new LinkRefusal("not a v3 link");
  const account = json.text("account").toLowerCase();
  const identity = linkedIdentity(json);
  const cert = json.object("cert");
  const record = json.object("record");
  const signed = (message: Uint8Array | string, signature: unknown) =>
    signedBy(json.get("signing_key"), signature, message);

  const msg = cert.text("msg");
  if (!namesDevice(msg, account, offer)) {
    throw new LinkRefusal("certificate does not name this device");
  }
  if (!signed(msg, cert.get("sig_ed"))) throw new LinkRefusal("certificate signature");
  const label = record.text("label");
  // The approving device falls back to the generic label when it doesn't know the one that was offered.
  const known = label === recordLabel(offer) || label === recordLabel({ label: otherLabel });
  if (!known || !signed(recordStatement(offer, label), record.get("signature"))) {
    throw new LinkRefusal("record signature");
  }
  if (!signed(deviceSpk.message(offer.did, offer.dspk), record.get("spk_sig"))) {
    throw new LinkRefusal("prekey signature");
  }

  const { identity_key, signing_key, secrets, pq_sig_pub, ark } = json.fields;
  const store = JSON.stringify({
    v: 1,
    account,
    identity_key,
    signing_key,
    registration_id: identity.registrationId,
    secrets,
    ...(typeof pq_sig_pub === "string" && { pq_sig_pub }),
    record: record.fields,
  });
  return {
    identity,
    store,
    cert: { ...cert.fields, dkem: toBase64(offer.dkem) },
    ark: asObject(ark),
  };
}

/** Checks that a certificate from the relay really is this device's. `now` is in seconds. */
function ownCert(
  cert: Readonly<Record<string, unknown>>,
  account: string,
  offer: LinkOffer,
  signingPub: Uint8Array,
  now: number,
) {
  const { msg, sig_ed, sig_pq } = cert;
  if (typeof msg !== "string" || typeof sig_ed !== "string") throw new LinkRefusal("malformed");
  if (!namesDevice(msg, account, offer)) {
    throw new LinkRefusal("certificate does not name this device");
  }
  if ((readInteger(msg.split("|").at(-1)) ?? 0) <= now) throw new LinkRefusal("certificate expired");
  if (!readBase64(sig_ed)) throw new LinkRefusal("malformed");
  if (!signedBy(toBase64(signingPub), sig_ed, msg)) throw new LinkRefusal("certificate signature");
  return { msg, sig_ed, ...(sig_pq != null && { sig_pq }), dkem: toBase64(offer.dkem) };
}

/** Reads back what a linked device keeps. */
function identityOf(store: string): VelmuraIdentity {
  return linkedIdentity(new JsonObject(JSON.parse(store)));
}

function loginMessage(account: string, deviceId: string, challenge: string): Uint8Array {
  return utf8(`velmura.login-device.v1|${account.toLowerCase()}|${deviceId}|${challenge}`);
}

/** What a linked device has of its account, in the form in which it travels and is kept. */
export function accountPart(account: string, identity: VelmuraIdentity) {
  return {
    account: account.toLowerCase(),
    identity_key: toBase64(identity.identityPub),
    signing_key: toBase64(identity.signingPub),
    registration_id: identity.registrationId,
    secrets: Object.fromEntries(identity.linkedSecrets()),
  };
}

function linkedIdentity(json: JsonObject): VelmuraIdentity {
  const keys = [fromBase64(json.text("identity_key")), fromBase64(json.text("signing_key"))] as const;
  const registrationId = json.integer("registration_id");
  const secrets = json.object("secrets");
  const byLabel = new Map(Object.keys(secrets.fields).map((label) => [label, secrets.text(label)]));
  try {
    return VelmuraIdentity.fromLinkedSecrets(...keys, registrationId, byLabel);
  } catch (error) {
    throw new LinkRefusal(`secrets: ${(error as Error).message}`);
  }
}

function recordStatement({ did, dsk }: LinkOffer, label: string): Uint8Array {
  return utf8(`velmura.device.v1|${did}|${dsk}|${label}`);
}

function namesDevice(certText: string, account: string, offer: LinkOffer): boolean {
  const fields = certText.split("|");
  const own = certMessage(account, offer, 0, 0).split("|");
  return fields.length === own.length && own.slice(0, namingFields).every((one, at) => one === fields[at]);
}

function knownLabel(label: unknown): string {
  return labels.find((known) => known === label) ?? otherLabel;
}
