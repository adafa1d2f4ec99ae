import type { AppState } from "#core/hall.ts";
import { readJsonObject } from "#core/json.ts";
import { type DeviceCertParts, type DeviceRole, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { type LinkOffer, LinkRefusal, linkV3 } from "#crypto/devices/device-link.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import type { CertObject } from "#crypto/sessions/session-start-v2.ts";
import type { OwnDevice } from "#net/api/device-calls.ts";
import { errorText } from "#platform/log-text.ts";
import { type SignedStatement, signStatement } from "./signed-statement.ts";

/** A certificate as it is kept, published and shown to peers. */
export interface DeviceCert extends SignedStatement {
  /** The device's ML-KEM-1024 key, which the statement only names by its hash. */
  dkem: string;
}

/** Certificates last 60 days, and are renewed when half of that is left. In seconds. */
export const renewalTime = 2_592_000;
/** Peers may still start a session with a certificate of a while ago. */
const mostRemembered = 4;

export async function readOwnCert({ secureStore }: AppState): Promise<DeviceCert | undefined> {
  const cert = readJsonObject((await secureStore.devCert.read()) ?? "");
  return typeof cert?.msg === "string" ? (cert as unknown as DeviceCert) : undefined;
}

/** Whether this device has to sign itself a new certificate. One without the words can't. */
export async function isOwnCertDue(app: AppState): Promise<boolean> {
  const parts = deviceCertMsg.parseCert((await readOwnCert(app))?.msg ?? "");
  if (!parts || !app.identity?.isHolder) return false;
  const isOld = parts.expiresAt - Math.floor(app.clock.now() / 1000) <= renewalTime;
  return isOld || parts.issuedAt < earliestFor(app, parts.account, parts.deviceId);
}

/** A device that was removed is known again by a certificate that is newer than its removal. In seconds. */
export function earliestFor({ peerDevices }: AppState, account: string, device: string): number {
  return (peerDevices.signedListOf(account)?.revoked.get(device) ?? -1) + 1;
}

async function saveOwnCert(app: AppState, cert: DeviceCert): Promise<void> {
  await app.secureStore.devCert.save(JSON.stringify(cert));
  await rememberOwnCert(app, cert.msg);
}

/** What this device shows of itself; nothing while the post-quantum algorithms aren't proven here. */
export async function ownOffer(app: AppState): Promise<LinkOffer | undefined> {
  if (!(await pqKat.run()).ok) return undefined;
  return linkV3.offerFor(await app.devices.deviceSeed(), app.program.platform.device.name);
}

/** The certificate with which this device registers. A holder signs its own; others have what they were given. */
export async function certToRegister(app: AppState, account: string): Promise<DeviceCert | undefined> {
  const { connection, identity, log, secureStore } = app;
  if (!identity || !account) return undefined;
  const stored = await readOwnCert(app);
  if (!identity.isHolder) {
    if (!stored) return undefined;
    // The certificate may have been renewed while this device was off, and the old one would take its place at the relay.
    const reply = await app.relay.listDevices().catch(() => undefined);
    return reply && (await adoptRenewedCert(app, identity, reply.devices)) ? readOwnCert(app) : stored;
  }
  const offer = await ownOffer(app);
  if (!offer) return undefined;

  const { did: deviceId, dsk, dik, dspk, dkem } = offer;
  // A holder that gives up its words signs itself one last certificate.
  const role: DeviceRole = (await secureStore.shedStage.read()) === undefined ? "holder" : "linked";
  const identityEpoch = await secureStore.identityEpoch.read();
  const certAt = (issuedAt: number) =>
    deviceCertMsg.cert({ account, deviceId, dsk, dik, dspk, dkem, role, identityEpoch, issuedAt });

  // Friends ask the date since when this device is there.
  const now = Math.floor(connection.sharedNow / 1000);
  const earliest = earliestFor(app, account, deviceId);
  const parts = stored && deviceCertMsg.parseCert(stored.msg);
  const same = parts && parts.issuedAt >= earliest && stored.msg === certAt(parts.issuedAt);
  if (same && parts.expiresAt - now > renewalTime) return stored;

  const statement = await signStatement(identity, certAt(Math.max(now, earliest)), deviceTrust.ctxCert);
  const cert = { ...statement, dkem: toBase64(dkem) };
  await saveOwnCert(app, cert);
  log("device", "cert_made", { exp_days: 60 });
  return cert;
}

export async function rememberOwnCert({ secureStore }: AppState, msg: string): Promise<void> {
  const hash = shaHex(msg);
  const hashes = (await secureStore.ownCertHashes.read()).filter((one) => one !== hash);
  await secureStore.ownCertHashes.save([...hashes, hash].slice(-mostRemembered));
}

/** The hashes of certificates under which peers may have addressed this device. */
export async function ownCertHashes(app: AppState): Promise<Set<string>> {
  const cert = await readOwnCert(app);
  return new Set([...(await app.secureStore.ownCertHashes.read()), ...(cert ? [shaHex(cert.msg)] : [])]);
}

/** What this device shows of itself when it starts a session. Nothing unless the account's list names exactly that. */
export async function listedOwnCert(app: AppState): Promise<CertObject | undefined> {
  const { devices, peerDevices, relayAccountId } = app;
  const { deviceId } = devices;
  const cert = await readOwnCert(app);
  const parts = deviceCertMsg.parseCert(cert?.msg ?? "");
  const list = relayAccountId === undefined ? undefined : peerDevices.signedListOf(relayAccountId);
  if (!cert || !list || !deviceId || parts?.deviceId !== deviceId) return undefined;
  if (parts.expiresAt * 1000 <= app.clock.now()) return undefined;
  if (list.certs.get(deviceId) !== shaHex(cert.msg) || list.revoked.has(deviceId)) return undefined;
  const { msg, dkem, sig_ed, sig_pq } = cert;
  return { msg, dkem, sig_ed, ...(sig_pq && { sig_pq }) };
}

/** On a device without the words: takes the certificate that a holder has left for it at the relay, if it is a newer one. */
export async function adoptRenewedCert(
  app: AppState,
  identity: VelmuraIdentity,
  rows: readonly OwnDevice[],
): Promise<boolean> {
  const { devices, log } = app;
  const offered = rows.find(({ device_id }) => device_id === devices.deviceId)?.cert;
  if (typeof offered?.msg !== "string" || typeof offered.sig_ed !== "string") return false;
  const { msg, sig_ed, sig_pq } = offered;
  const stored = await readOwnCert(app);
  if (!stored) {
    await recoverOwnCert(app, identity, offered);
    return false;
  }

  const mine = deviceCertMsg.parseCert(stored.msg);
  const theirs = deviceCertMsg.parseCert(msg);
  if (!mine || !theirs || !isSameDevice(mine, theirs)) return false;
  const newer = theirs.expiresAt > mine.expiresAt || theirs.identityEpoch > mine.identityEpoch;
  if (!newer || !signedBy(toBase64(identity.signingPub), sig_ed, msg)) return false;
  await saveOwnCert(app, {
    msg,
    sig_ed,
    dkem: stored.dkem,
    ...(typeof sig_pq === "string" && { sig_pq }),
  });
  log("device", "cert_adopted", { exp: theirs.expiresAt });
  return true;
}

/** Whether two certificates are for the same device. A holder may become a linked device; the other way round, it signs for itself. */
function isSameDevice(mine: DeviceCertParts, theirs: DeviceCertParts): boolean {
  const keys = ["account", "deviceId", "signingKey", "identityKey", "signedPrekey", "kemHash"] as const;
  return (
    keys.every((key) => mine[key] === theirs[key]) && (theirs.role === "linked" || mine.role === "holder")
  );
}

async function recoverOwnCert(
  app: AppState,
  identity: VelmuraIdentity,
  offered: Readonly<Record<string, unknown>>,
): Promise<void> {
  const { clock, devices, log, relayAccountId } = app;
  try {
    const offer = await ownOffer(app);
    if (!offer || !relayAccountId) return;
    const now = Math.floor(clock.now() / 1000);
    const cert = linkV3.ownCert(offered, relayAccountId, offer, identity.signingPub, now) as DeviceCert;
    await saveOwnCert(app, cert);
    log("device", "cert_recovered", { exp: deviceCertMsg.parseCert(cert.msg)?.expiresAt });
    app.aside("device_record", devices.registerAgain());
  } catch (error) {
    if (error instanceof LinkRefusal) log("security", "cert_recover_refused", { why: error.message });
    else log("device", "cert_recover_skip", { why: errorText(error) });
  }
}
