import type { AppState } from "../app/app-state.ts";
import { type DeviceRole, deviceCertMsg } from "../crypto/device-cert.ts";
import { type LinkOffer, linkV3 } from "../crypto/device-link.ts";
import { deviceTrust } from "../crypto/device-trust.ts";
import { readJsonObject, toBase64 } from "../crypto/encoding.ts";
import { pqKat } from "../crypto/pq-self-test.ts";
import { shaHex } from "../crypto/primitives.ts";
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

export async function saveOwnCert(app: AppState, cert: DeviceCert): Promise<void> {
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
  const { clock, identity, log, secureStore } = app;
  if (!identity || !account) return undefined;
  const stored = await readOwnCert(app);
  if (!identity.isHolder) return stored;
  const offer = await ownOffer(app);
  if (!offer) return undefined;

  const { did: deviceId, dsk, dik, dspk, dkem } = offer;
  // A holder that gives up its words signs itself one last certificate.
  const role: DeviceRole = (await secureStore.shedStage.read()) === undefined ? "holder" : "linked";
  const identityEpoch = await secureStore.identityEpoch.read();
  const certAt = (issuedAt: number) =>
    deviceCertMsg.cert({ account, deviceId, dsk, dik, dspk, dkem, role, identityEpoch, issuedAt });

  const now = Math.floor(clock.now() / 1000);
  const parts = stored && deviceCertMsg.parseCert(stored.msg);
  const same = parts && stored.msg === certAt(parts.issuedAt);
  if (same && parts.expiresAt - now > renewalTime) return stored;

  const statement = await signStatement(identity, certAt(now), deviceTrust.ctxCert);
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

/** Under which peers may have addressed this device. */
export async function ownCertHashes(app: AppState): Promise<Set<string>> {
  const cert = await readOwnCert(app);
  return new Set([...(await app.secureStore.ownCertHashes.read()), ...(cert ? [shaHex(cert.msg)] : [])]);
}
