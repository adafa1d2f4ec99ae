import type { AppState } from "#core/hall.ts";
import { type DeviceCertParts, type DeviceListParts, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import type { OwnDevice } from "#net/api/device-calls.ts";

/** A device whose certificate is the account's own. */
export interface VouchedDevice {
  readonly row: OwnDevice;
  readonly id: string;
  readonly msg: string;
  readonly parts: DeviceCertParts;
  /** It was signed before the account moved to its present words. */
  readonly stale: boolean;
}

/** By what an account's own devices are known. */
export interface Vouching {
  readonly account: string;
  /** The account's present signing key, as base64. */
  readonly signingKey: string;
  readonly identityEpoch: number;
  /** The last list that the account signed. */
  readonly list: DeviceListParts | undefined;
  /** What `namedKeys` gives. */
  readonly named?: ReadonlyMap<string, string>;
  /** Seconds. */
  readonly now: number;
}

/**
 * Tells the account's devices from those that the relay may have made up: it would get genuine certificates for them,
 * and a place in the signed list. Nor may one that was removed come back by what it still has.
 */
export function vouchedDevices(
  rows: readonly OwnDevice[],
  { account, signingKey, identityEpoch, list, named, now }: Vouching,
): { vouched: VouchedDevice[]; others: OwnDevice[] } {
  const vouched: VouchedDevice[] = [];
  const others: OwnDevice[] = [];
  for (const row of rows) {
    // Turned away, it erases itself.
    if (row.blocked) continue;
    const msg = String(row.cert?.msg);
    const parts = deviceCertMsg.parseCert(msg);
    const stale = parts?.identityEpoch !== identityEpoch;
    const isSigned = () => signedBy(signingKey, row.cert?.sig_ed, msg);
    const isKnown =
      parts &&
      isAbout(parts, row, account) &&
      (deviceTrust.letsIn(list, parts, msg, { isSigned, now }) || (stale && hasSameKeys(parts, named)));
    if (isKnown) {
      vouched.push({ row, id: parts.deviceId, msg, parts, stale });
    } else others.push(row);
  }
  return { vouched, others };
}

function isAbout(
  parts: DeviceCertParts,
  { device_id, device_pub, spk }: OwnDevice,
  account: string,
): boolean {
  const { deviceId, signingKey, signedPrekey } = parts;
  const sameKeys = signingKey === device_pub && signedPrekey === spk;
  return parts.account === account.toLowerCase() && deviceId === device_id && sameKeys;
}

/**
 * A relay that has gone back to an older copy of its files shows a certificate from before the last move to new words. Its device is still
 * named, by a newer one with the same keys. All of them count: nobody can check who has signed the old one.
 */
function hasSameKeys(parts: DeviceCertParts, named: Vouching["named"]): boolean {
  const { deviceId, identityKey, kemHash, signedPrekey, signingKey } = parts;
  return named?.get(deviceId) === [signingKey, identityKey, signedPrekey, kemHash].join();
}

/** The keys of the devices that the account's last list names, all in one text for each. */
export async function namedKeys({ peerDevices }: AppState, account: string): Promise<Map<string, string>> {
  const all = new Map<string, string>();
  for (const [id, { keys, spk }] of peerDevices.devicesOf(account) ?? []) {
    const seen = peerDevices.peerDevSeen.get(account)?.get(id);
    const kemHash = deviceCertMsg.hex(await peerDevices.kemKeyOf(account, id));
    if (keys && seen) all.set(id, [seen.dsk, keys.dik, spk, kemHash].join());
  }
  return all;
}
