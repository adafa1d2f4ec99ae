import { day } from "#core/durations.ts";
import { asObject, readTime } from "#core/json.ts";
import type { VelmuraIdentity } from "../identity/identity.ts";
import { shaHex } from "../primitives/primitives.ts";
import { type DeviceCertParts, type DeviceListParts, deviceCertMsg } from "./device-cert.ts";
import { accountPart, type SignedLabel } from "./device-link.ts";

const recent = 14 * day;

/** One of the account's devices, as the relay tells of it. */
interface OwnDeviceRow {
  /** It was turned away, and erases itself. */
  readonly blocked?: unknown;
  readonly device_id?: unknown;
  readonly is_primary?: unknown;
  readonly cert?: unknown;
  readonly last_seen_at?: unknown;
}

/** Lets a device give up the recovery words once another one holds them for sure. */
export const wordShed = { listNames, otherHolder, linkedStore };

/** Whether the account's list names a device with exactly this certificate. */
function listNames(listText: string | undefined, deviceId: string, certText: string): boolean {
  const list = listText === undefined ? undefined : deviceCertMsg.parseList(listText);
  return !!list && names(list, deviceId, certText);
}

/**
 * Whether another device that keeps the words was there in the last two weeks. `now` is in milliseconds; `identityEpoch` counts the
 * account's moves to new words.
 */
function otherHolder(
  listText: string | undefined,
  own: string,
  devices: readonly OwnDeviceRow[],
  now: number,
  identityEpoch: number,
): boolean {
  const list = listText === undefined ? undefined : deviceCertMsg.parseList(listText);
  if (!list) return false;
  return devices.some(({ blocked, device_id: id, is_primary, cert, last_seen_at }) => {
    if (typeof id !== "string" || id === own || is_primary !== true || blocked) return false;
    const text = asObject(cert)?.msg;
    if (typeof text !== "string" || !names(list, id, text)) return false;
    const parts = deviceCertMsg.parseCert(text);
    // Each move takes the words from all devices but one, whatever their last certificates say.
    if (parts?.identityEpoch !== identityEpoch || !isHolderCert(parts, id, now)) return false;
    const seen = readTime(last_seen_at);
    return seen !== undefined && now - seen <= recent;
  });
}

/** What a device keeps in place of the words, the same as one that never had them. */
function linkedStore(
  account: string,
  identity: VelmuraIdentity,
  record: SignedLabel,
  pqSigPub?: string,
): string {
  if (!identity.isHolder) throw new Error("only a holder can give its words up");
  return JSON.stringify({
    v: 1,
    ...accountPart(account, identity),
    ...(pqSigPub !== undefined && { pq_sig_pub: pqSigPub }),
    record,
  });
}

function names(list: DeviceListParts, deviceId: string, certText: string): boolean {
  return !list.revoked.has(deviceId) && list.certs.get(deviceId) === shaHex(certText);
}

/** When a device was last seen is only the relay's word, and one that is gone renews nothing. */
function isHolderCert(parts: DeviceCertParts, deviceId: string, now: number): boolean {
  return parts.deviceId === deviceId && parts.role === "holder" && now < parts.expiresAt * 1000;
}
