/*
 * Turns what a caller states about a device into a checked record, or throws a 422 refusal that
 * names the first check to fail. The device's id must follow from its key, and the account's
 * signing key must have signed the record. A prekey and a certificate are optional, but are
 * checked against that same record when they are given. The certificate then decides the role, and
 * without one the device counts as a holder.
 */
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { b64u, fromBase64, readBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { mlKem1024, pqSignatureBytes } from "#crypto/primitives/post-quantum.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import type { AccountKeys } from "../accounts/keys.ts";
import type { Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** What an account says about one of its devices, checked against the account's keys. */
export interface CheckedDeviceRecord {
  account: string;
  id: string;
  pub: string;
  signature: string;
  label: string;
  isPrimary: boolean;
  spk: string | undefined;
  spkSig: string | undefined;
  cert: Fields | undefined;
  /** Only a certificate can make a device one without the words. */
  role: "holder" | "linked";
}

/** The name of the device that has this key. */
export function deviceIdOf(pub: string): string {
  // Nine bytes are 72 bits, which base64url writes as exactly 12 characters.
  return b64u(sha256(fromBase64(pub)).subarray(0, 9));
}

export function readRecord(
  given: Given,
  account: string,
  keys: AccountKeys,
  now: number,
): CheckedDeviceRecord {
  const id = given.text("device_id");
  const pub = given.key("device_pub", 32);
  const signature = given.key("signature", 64);
  const label = given.text("label");
  if (id !== deviceIdOf(pub)) throw new Refusal(422, "bad_device_id");
  // The label is part of the signed text, so a new name needs a new signature.
  if (!signedBy(keys.signingKey, signature, `velmura.device.v1|${id}|${pub}|${label}`)) throw badSignature();

  const spk = given.maybeKey("spk", 32);
  const spkSig = given.maybeKey("spk_sig", 64);
  const claim = { deviceId: id, spk: spk ?? "", signature: spkSig, signingKey: keys.signingKey };
  if (spk && !deviceSpk.verify(claim)) throw badSignature();

  const certGiven = given.maybeObject("cert");
  const cert = certGiven && readCert(certGiven);
  const role = cert ? judge(cert, { account, id, pub, spk }, keys, now) : "holder";
  return { account, id, pub, signature, label, isPrimary: given.flag("is_primary"), spk, spkSig, cert, role };
}

/** Whether one certificate only renews the other: the same device, with the same keys in the same role. */
export function sameDevice(one: Fields, other: Fields): boolean {
  // The limit cuts off whatever follows the eighth field, so two certificates that differ only
  // after it count as the same device.
  const device = ({ msg }: Fields) => String(msg).split("|", 8).join("|");
  return device(one) === device(other);
}

function readCert(given: Given) {
  const sigPq = given.maybeKey("sig_pq", pqSignatureBytes);
  return {
    msg: given.text("msg", 2000),
    dkem: given.key("dkem", mlKem1024.params.ekBytes),
    sig_ed: given.key("sig_ed", 64),
    ...(sigPq && { sig_pq: sigPq }),
  };
}

/** Refuses early what no contact would accept. */
function judge(
  cert: ReturnType<typeof readCert>,
  device: { account: string; id: string; pub: string; spk: string | undefined },
  keys: AccountKeys,
  now: number,
): "holder" | "linked" {
  const parts = deviceCertMsg.parseCert(cert.msg);
  if (!parts) throw new Refusal(422, "cert_parse");
  const named = parts.account === device.account && parts.deviceId === device.id;
  // The prekey must agree as well: a certificate that names one is refused when the record comes
  // without it.
  if (!named || parts.signingKey !== device.pub || parts.signedPrekey !== device.spk)
    throw new Refusal(422, "cert_device");
  if (deviceCertMsg.hex(readBase64(cert.dkem) ?? utf8("")) !== parts.kemHash)
    throw new Refusal(422, "cert_dkem");
  // The certificate counts in seconds and the clock in milliseconds. One that expires at 1000 is
  // refused from 1000000 on, that moment included.
  if (parts.expiresAt * 1000 <= now) throw new Refusal(422, "cert_expired");
  if (!deviceTrust.signed(cert, deviceTrust.ctxCert, { ed: keys.signingKey, pq: keys.pqSigningKey })) {
    throw new Refusal(422, "cert_sig");
  }
  // The role is read from the signed text, so the caller can't choose it in the request.
  return parts.role;
}

function badSignature(): Refusal {
  return new Refusal(422, "bad_signature");
}
