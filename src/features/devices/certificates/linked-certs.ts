/*
 * Signs certificates for other devices of the account, both when one is let in and when an earlier
 * certificate needs replacing. Renewal walks through the vouched devices, picks those that are
 * due, and sends each back to the relay with its keys and label as they were and a newly signed
 * certificate. Both paths date and sign the statement in the same place, so a device that was
 * removed before gets a date after its removal either way.
 */
import type { AppState } from "#core/hall.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { type LinkOffer, linkV3 } from "#crypto/devices/device-link.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { fromBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { RelayBusy } from "#net/api/relay-errors.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import { PlatformError } from "#platform/platform.ts";
import { type DeviceCert, earliestFor, renewalTime } from "./own-cert.ts";
import { signStatement } from "./signed-statement.ts";
import type { VouchedDevice } from "./vouching.ts";

/** Vouches for a device that this one lets in. `issuedAt` is in seconds. */
export async function signLinkedCert(
  app: AppState,
  identity: VelmuraIdentity,
  account: string,
  offer: LinkOffer,
  issuedAt: number,
): Promise<DeviceCert> {
  const epoch = await app.secureStore.identityEpoch.read();
  // A removal at 800 makes 801 the earliest date, so an `issuedAt` of 500 becomes 801 and one of
  // 900 stays.
  const date = Math.max(issuedAt, earliestFor(app, account, offer.did));
  const msg = linkV3.certMessage(account, offer, date, epoch);
  return { ...(await signStatement(identity, msg, deviceTrust.ctxCert)), dkem: toBase64(offer.dkem) };
}

/**
 * Renews what those who were let in need. Gives whether there was anything, or that it has to be tried again. Only for a holder.
 */
export async function renewLinkedCerts(
  app: AppState,
  identity: VelmuraIdentity,
  account: string,
  vouched: readonly VouchedDevice[],
): Promise<"renewed" | "again" | undefined> {
  const { clock, devices, log } = app;
  const now = Math.floor(clock.now() / 1000);
  let outcome: "renewed" | "again" | undefined;
  for (const device of vouched) {
    const { id, parts, stale } = device;
    // Exactly 30 days left already counts as old. Holders are passed over here because they sign
    // their own.
    const old = parts.role === "linked" && parts.expiresAt - now <= renewalTime;
    // A stale device is renewed however long its certificate still runs. This device's own row
    // gets past only by being old.
    if (!old && (!stale || id === devices.deviceId)) continue;
    // Asked only once something is due. A failed self-test ends the loop but keeps what was
    // already achieved.
    if (!(await pqKat.run()).ok) return outcome;
    try {
      await renew(app, identity, account, device, now);
      log("device", "cert_renewed", { id: shortId(id) });
      outcome = "renewed";
    } catch (error) {
      log("device", "cert_renew_fail", { e: errorText(error) });
      // One success outweighs failures before or after it: `??=` leaves "renewed" alone, and a
      // later success replaces "again". Other errors are only logged.
      if (error instanceof PlatformError || error instanceof RelayBusy) outcome ??= "again";
    }
  }
  return outcome;
}

async function renew(
  app: AppState,
  identity: VelmuraIdentity,
  account: string,
  { id, row, parts, stale }: VouchedDevice,
  now: number,
): Promise<void> {
  const { signingKey: dsk, identityKey: dik, signedPrekey: dspk, kemHash } = parts;
  const { label = "", signature = "", spk_sig } = row;
  const dkem = fromBase64(String(row.cert?.dkem));
  // The signed statement covers this key only through its hash, so the key in the row has to match
  // before it is sent on under a new signature.
  if (deviceCertMsg.hex(dkem) !== kemHash) throw new Error("dkem");
  const sign = (message: Uint8Array) => toBase64(identity.sign(message));
  await app.relay.linkDevice({
    device_id: id,
    device_pub: dsk,
    signature: stale ? sign(utf8(`velmura.device.v1|${id}|${dsk}|${label}`)) : signature,
    label,
    spk: dspk,
    spk_sig: stale ? sign(deviceSpk.message(id, dspk)) : spk_sig,
    cert: await signLinkedCert(app, identity, account, { did: id, dsk, dik, dspk, dkem, label }, now),
    renews: true,
  });
}
