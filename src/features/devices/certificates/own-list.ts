import type { AppState } from "#core/hall.ts";
import { type DeviceListParts, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { errorText } from "#platform/log-text.ts";
import { type Ark, makeArk, readArk } from "./ark.ts";
import { signStatement } from "./signed-statement.ts";

type PublishedList = Readonly<Record<string, unknown>>;

/** How long a list tells of a device that has left. In seconds. */
const remembered = 7_776_000;
/** A list that is too long can't be read. */
const mostRemembered = 1000;

/**
 * Has the list name exactly the devices in `certs`, which are the texts of their certificates by id, and signs a new
 * one when it doesn't. Only for a holder. It is "overtaken" when another holder has published theirs meanwhile.
 */
export async function keepListCurrent(
  app: AppState,
  identity: VelmuraIdentity,
  account: string,
  certs: ReadonlyMap<string, string>,
  published: PublishedList | undefined,
): Promise<"overtaken" | undefined> {
  const { connection, devices, log, peerDevices, relay, secureStore } = app;
  const identityEpoch = await secureStore.identityEpoch.read();
  const kept = peerDevices.signedListOf(account);
  const told = deviceCertMsg.parseList(String(published?.msg));
  // Otherwise the relay could have the user sign a number after which nobody takes any more.
  const last = told && deviceTrust.isOutOfReach(told, 2 ** 51) ? undefined : told;
  // Peers never go back to an older list, though the relay may.
  const seq = Math.max(last?.seq ?? 0, kept?.seq ?? 0);
  const genuine = published && devices.ownDeviceList === published ? kept : undefined;
  if (genuine?.identityEpoch === identityEpoch && namesExactly(genuine, certs)) return undefined;
  if (!(await pqKat.run()).ok) return undefined;

  // Certificates are told by their dates from those of devices that were removed, whatever the clocks of the devices say.
  const dates = [...certs.values()].map((text) => deviceCertMsg.parseCert(text)?.issuedAt ?? 0);
  const issuedAt = Math.max(Math.floor(connection.sharedNow / 1000), kept?.issuedAt ?? 0, ...dates);
  const { removed, revoked } = leavers(kept, certs, issuedAt);
  const lost = new Set([...revoked.keys()].filter((id) => kept?.lost.has(id) || devices.isBlocked(id)));
  // What the account has not signed can only tell how far its numbers have come.
  const same = genuine && removed.length === 0 ? await arkOf(app, genuine, published) : undefined;
  const ark = same ?? (await makeArk(app, Math.max(last?.arkEpoch ?? 0, kept?.arkEpoch ?? 0) + 1));
  const msg = deviceCertMsg.list({
    account,
    identityEpoch,
    certs,
    revoked,
    lost,
    issuedAt,
    seq: seq + 1,
    arkEpoch: ark.epoch,
    arkX: ark.x,
    arkKem: ark.kem,
  });
  const list = { ...(await signStatement(identity, msg, deviceTrust.ctxList)), ark_kem: toBase64(ark.kem) };
  try {
    const taken = await relay.putDeviceList(list);
    await devices.takeOwnList({ ...list, seq: taken });
    log("device", "dl_published", { seq: taken, n: certs.size, gone: removed.length });
  } catch (error) {
    log("device", "dl_put_fail", { e: errorText(error) });
    if (error instanceof RelayException && error.message === "dl_seq") return "overtaken";
  }
  return undefined;
}

/** Who has left since the last list, and who is to be named as having left. `now` is in seconds. */
export function leavers(
  last: Pick<DeviceListParts, "certs" | "revoked"> | undefined,
  certs: ReadonlyMap<string, string>,
  now: number,
): { removed: string[]; revoked: Map<string, number> } {
  const removed = [...(last?.certs.keys() ?? [])].filter((id) => !certs.has(id));
  const before = [...(last?.revoked ?? [])]
    .filter(([id, at]) => !certs.has(id) && Math.abs(now - at) < remembered)
    .sort(([, one], [, other]) => other - one);
  const all = [...removed.map((id) => [id, now] as const), ...before];
  return { removed, revoked: new Map(all.slice(0, mostRemembered)) };
}

function namesExactly({ certs }: DeviceListParts, texts: ReadonlyMap<string, string>): boolean {
  return certs.size === texts.size && [...texts].every(([id, text]) => certs.get(id) === shaHex(text));
}

/** The keys that a list names, also when another holder made them. Nothing when the relay gives others for them. */
async function arkOf(
  app: AppState,
  { arkEpoch, arkX, arkKemHash }: DeviceListParts,
  list: PublishedList | undefined,
): Promise<Ark | undefined> {
  const own = await readArk(app);
  if (own?.epoch === arkEpoch && own.x === arkX) return own;
  const kem = readBase64(list?.ark_kem);
  return kem && deviceCertMsg.hex(kem) === arkKemHash ? { epoch: arkEpoch, x: arkX, kem } : undefined;
}
