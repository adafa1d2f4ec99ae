import { readInteger } from "#core/json.ts";
import { toHex, utf8 } from "../primitives/encoding.ts";
import { sha256, shaHex } from "../primitives/primitives.ts";

const certTag = "velmura.devcert.v1";
const listTag = "velmura.devlist.v1";
const certLifetime = 5_184_000;
/** Each peer's list is kept as it came. This leaves room for a hundred devices, and a thousand revoked ones. */
const longestList = 65_536;
/** No clock shows a later time. In seconds. */
const lastTime = 8_640_000_000_000;

/** A holder keeps the twelve words; a linked device was let in by one. */
export type DeviceRole = "holder" | "linked";

/** What an account states about one of its devices. Keys are base64, times are seconds. */
interface DeviceCertFields {
  readonly account: string;
  readonly deviceId: string;
  /** Ed25519, signs for the device. */
  readonly dsk: string;
  /** X25519, names the device in sessions. */
  readonly dik: string;
  /** X25519, the device's signed prekey. */
  readonly dspk: string;
  /** ML-KEM-1024. */
  readonly dkem: Uint8Array;
  readonly role: DeviceRole;
  readonly identityEpoch: number;
  readonly issuedAt: number;
}

/** What an account states about all of its devices. */
export interface DeviceListFields {
  readonly account: string;
  /** One more than that of the list before. */
  readonly seq: number;
  readonly identityEpoch: number;
  readonly issuedAt: number;
  readonly arkEpoch: number;
  readonly arkX: string;
  readonly arkKem: Uint8Array;
  /** The text of each device's certificate, by device id. */
  readonly certs: ReadonlyMap<string, string>;
  /** When a device was taken out, by device id. */
  readonly revoked: ReadonlyMap<string, number>;
  /** The revoked devices that somebody else may have had in their hands. */
  readonly lost?: ReadonlySet<string>;
}

export interface DeviceCertParts {
  readonly account: string;
  readonly deviceId: string;
  readonly signingKey: string;
  readonly identityKey: string;
  readonly signedPrekey: string;
  readonly kemHash: string;
  readonly role: DeviceRole;
  readonly identityEpoch: number;
  readonly issuedAt: number;
  readonly expiresAt: number;
}

export interface DeviceListParts {
  readonly account: string;
  readonly seq: number;
  readonly identityEpoch: number;
  readonly issuedAt: number;
  readonly arkEpoch: number;
  readonly arkX: string;
  readonly arkKemHash: string;
  /** The hash of each device's certificate, by device id. */
  readonly certs: ReadonlyMap<string, string>;
  readonly revoked: ReadonlyMap<string, number>;
  readonly lost: ReadonlySet<string>;
}

/** Names a lost device once more among those that were taken out. No id ends with it, so whoever doesn't know it passes it over. */
const lostMark = "!";

/** The texts by which an account vouches for its devices. */
export const deviceCertMsg = { cert, list, bytes, hex, parseCert, parseList };

function cert(fields: DeviceCertFields): string {
  return [
    certTag,
    fields.account.toLowerCase(),
    fields.deviceId,
    fields.dsk,
    fields.dik,
    fields.dspk,
    hex(fields.dkem),
    fields.role,
    fields.identityEpoch,
    fields.issuedAt,
    fields.issuedAt + certLifetime,
  ].join("|");
}

function list(fields: DeviceListFields): string {
  const certs = [...fields.certs].map(([id, text]) => `${id}:${shaHex(text)}`);
  const revoked = [...fields.revoked].flatMap(([id, at]) =>
    fields.lost?.has(id) ? [`${id}:${at}`, `${id}${lostMark}:${at}`] : `${id}:${at}`,
  );
  return [
    listTag,
    fields.account.toLowerCase(),
    fields.seq,
    fields.identityEpoch,
    fields.issuedAt,
    fields.arkEpoch,
    fields.arkX,
    hex(fields.arkKem),
    certs.sort().join(","),
    revoked.sort().join(","),
  ].join("|");
}

/**
 * The bytes to sign. Refuses any text that isn't a certificate or a list, so the account's key can't be tricked
 * into signing something else.
 */
function bytes(text: string): Uint8Array {
  if (!text.startsWith(`${certTag}|`) && !text.startsWith(`${listTag}|`)) {
    throw new Error("not a device certificate or list");
  }
  return utf8(text);
}

/** The hash by which keys are named in signed texts. For a certificate it is the `shaHex` of its text. */
function hex(data: Uint8Array): string {
  return toHex(sha256(data));
}

/** Undefined if the text isn't a certificate. Only parses: `deviceTrust` decides whether to trust it. */
function parseCert(text: string): DeviceCertParts | undefined {
  const fields = text.split("|");
  const [tag, account = "", deviceId = "", signingKey = "", identityKey = "", signedPrekey = ""] = fields;
  const [kemHash = "", role, ...numbers] = fields.slice(6);
  if (fields.length !== 11 || tag !== certTag || (role !== "holder" && role !== "linked")) return undefined;
  const [identityEpoch, issuedAt, expiresAt] = numbers.map(readInteger);
  if (identityEpoch === undefined || issuedAt === undefined || expiresAt === undefined) return undefined;
  if (expiresAt <= issuedAt) return undefined;
  const device = { deviceId, signingKey, identityKey, signedPrekey, kemHash };
  return { account, ...device, role, identityEpoch, issuedAt, expiresAt };
}

/** Nothing for any other text. */
function parseList(text: string): DeviceListParts | undefined {
  const fields = text.split("|");
  if (fields.length !== 10 || fields[0] !== listTag || text.length > longestList) return undefined;
  const [, account = "", , , , , arkX = "", arkKemHash = "", listed = "", removed = ""] = fields;
  const [seq, identityEpoch, issuedAt, arkEpoch] = fields.slice(2, 6).map(readInteger);
  if (seq === undefined || identityEpoch === undefined) return undefined;
  if (issuedAt === undefined || arkEpoch === undefined) return undefined;
  const certs = pairs(listed);
  const times = pairs(removed);
  if (!certs || !times) return undefined;
  // An unreadable time still counts as revoked.
  const all = [...times].map(([id, at]) => [id, timeOf(readInteger(at))] as const);
  const revoked = new Map(all.filter(([id]) => !id.endsWith(lostMark)));
  const lost = new Set(all.flatMap(([id]) => (id.endsWith(lostMark) ? id.slice(0, -1) : [])));
  const numbers = { seq, identityEpoch, issuedAt: timeOf(issuedAt), arkEpoch };
  return { account, ...numbers, arkX, arkKemHash, certs, revoked, lost };
}

/**
 * Reads a time, and drops one that is too late: whoever comes back needs a certificate with a later time, so the last one there is would
 * keep a device out for good.
 */
function timeOf(seconds = 0): number {
  return seconds > lastTime ? 0 : seconds;
}

function pairs(field: string): Map<string, string> | undefined {
  const found = new Map<string, string>();
  for (const item of field ? field.split(",") : []) {
    const colon = item.indexOf(":");
    if (colon < 1 || colon === item.length - 1) return undefined;
    found.set(item.slice(0, colon), item.slice(colon + 1));
  }
  return found;
}
