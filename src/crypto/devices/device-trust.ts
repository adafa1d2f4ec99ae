import { readBase64, utf8 } from "../primitives/encoding.ts";
import { shaHex } from "../primitives/primitives.ts";
import { pqSignedBy, signedBy } from "../primitives/signed-by.ts";
import { type DeviceCertParts, type DeviceListParts, deviceCertMsg } from "./device-cert.ts";

const ctxCert = "velmura/devcert/v1";
const ctxList = "velmura/devlist/v1";
/** Far more lists than any account ever signs. */
const mostAhead = 1_000_000;
/** In such steps, no account ever comes to a higher one. */
const lastNumber = 2 ** 52;

/** A signed text as the relay or a peer sends it: nothing in it is certain yet. */
export interface SignedText {
  readonly msg?: unknown;
  readonly sig_ed?: unknown;
  readonly sig_pq?: unknown;
}

export interface SignedCert extends SignedText {
  readonly dkem?: unknown;
}

/** One device of an account, as the relay tells of it. */
export interface DeviceRow {
  readonly device_id?: unknown;
  readonly cert?: unknown;
  readonly spk?: unknown;
}

/** The account's signing keys that this device already knows, as base64. */
export interface AccountKeys {
  readonly ed?: string | undefined;
  readonly pq?: string | undefined;
}

/** What a session with one device of a peer needs. */
export interface DeviceKeys {
  readonly dik: string;
  readonly dkem: string;
  /** Hash of its certificate. */
  readonly ch: string;
}

type ListRefusal = "withheld" | "parse" | "account" | "sig" | "rollback" | "ahead" | "removal";
type DeviceRefusal =
  | "no_key"
  | "revoked"
  | "unlisted"
  | "no_cert"
  | "cert_not_listed"
  | "cert_parse"
  | "dkem"
  | "expired"
  | "cert_sig"
  | "spk_mismatch";

interface CertifiedDevice {
  /** The signed prekey that its certificate names. */
  readonly spk: string;
  readonly keys: DeviceKeys;
}

interface DeviceTrustResult {
  /** The signed prekeys of the accepted devices, as their certificates name them. */
  readonly spks: Map<string, string>;
  readonly keys: Map<string, DeviceKeys>;
  readonly verdicts: Map<string, DeviceRefusal>;
  /**
   * Devices whose certificate has run out, and which can renew it as soon as their owner is back. Nobody else has their keys, so they may be
   * written to.
   */
  readonly lapsed: Map<string, CertifiedDevice>;
  /** The list in force. Its text is to be pinned. */
  readonly list?: DeviceListParts | undefined;
  readonly listText?: string | undefined;
  /** Why the offered list was not taken. */
  readonly why?: ListRefusal | undefined;
}

interface DeviceTrustInput {
  readonly account: string;
  readonly list?: SignedText | undefined;
  readonly devices: readonly DeviceRow[];
  /** The newest list that was accepted before. */
  readonly pinned?: string | undefined;
  readonly keys: AccountKeys;
  /** Seconds. */
  readonly now: number;
  /** The account is the user's own: a newcomer counts before the list names it, since its first words may come earlier. */
  readonly own?: boolean;
  /** The account gives devices that come back a certificate of after their removal. Earlier versions don't. */
  readonly datesReturns?: boolean;
}

/** For a certificate that a device itself shows. */
interface ShownCertInput extends Omit<DeviceTrustInput, "list" | "devices" | "datesReturns"> {
  /** When the device left, if what it shows is from before that. Seconds. */
  readonly leftAt?: number | undefined;
}

/** Decides which devices belong to an account. The relay that tells of them isn't trusted. */
export const deviceTrust = {
  ctxCert,
  ctxList,
  evaluate,
  judgeCert,
  inband,
  isOutOfReach,
  letsIn,
  narrow,
  signed,
  skipsAhead,
};

function evaluate(input: DeviceTrustInput): DeviceTrustResult {
  const spks = new Map<string, string>();
  const keys = new Map<string, DeviceKeys>();
  const verdicts = new Map<string, DeviceRefusal>();
  const lapsed = new Map<string, CertifiedDevice>();
  const { list, listText, why } = listInForce(input);
  if (!list) return { spks, keys, verdicts, lapsed, why };

  for (const row of input.devices) {
    const id = row.device_id;
    if (typeof id !== "string" || id === "") continue;
    const verdict = judge(id, row, list, input);
    if (typeof verdict === "string") {
      verdicts.set(id, verdict);
    } else if (verdict.hasLapsed) {
      verdicts.set(id, "expired");
      lapsed.set(id, verdict);
    } else {
      spks.set(id, verdict.spk);
      keys.set(id, verdict.keys);
    }
  }
  return { spks, keys, verdicts, lapsed, list, listText, why };
}

/** A list once accepted stays until a valid one comes that isn't older. */
function listInForce(input: DeviceTrustInput) {
  const { account, list, pinned, keys } = input;
  const known = pinned === undefined ? undefined : deviceCertMsg.parseList(pinned);
  const keep = (why?: ListRefusal) => ({ list: known, listText: known && pinned, why });
  if (!list) return keep(known && "withheld");
  const text = textOf(list);
  const offered = deviceCertMsg.parseList(text);
  if (!offered) return keep("parse");
  if (offered.account !== account.toLowerCase()) return keep("account");
  if (!signed(list, ctxList, keys)) return keep("sig");
  if (known && offered.seq < known.seq) return keep("rollback");
  if (isOutOfReach(offered)) return keep("ahead");
  if (known && input.datesReturns && forgetsRemoval(known, offered, input.devices)) return keep("removal");
  return { list: offered, listText: text, why: undefined };
}

/**
 * A relay can withhold a removal from one of the user's devices until that signs a newer list without it. A device that has joined
 * again has a certificate of after its removal.
 */
function forgetsRemoval(
  known: DeviceListParts,
  offered: DeviceListParts,
  rows: readonly DeviceRow[],
): boolean {
  const shown = new Map(rows.map(({ cert, device_id }) => [device_id, textOf(Object(cert))]));
  return [...known.revoked].some(([id, removedAt]) => {
    if (!offered.certs.has(id)) return false;
    const text = shown.get(id) ?? "";
    return !names(offered, id, text) || (deviceCertMsg.parseCert(text)?.issuedAt ?? 0) <= removedAt;
  });
}

/** `mayBeOther`: it needn't be the very certificate that the list names. */
function judge(
  id: string,
  { cert, spk }: DeviceRow,
  list: DeviceListParts,
  { account, keys, leftAt, now, own = false }: ShownCertInput,
  mayBeOther = own,
): DeviceRefusal | (CertifiedDevice & { hasLapsed: boolean }) {
  if (!keys.ed) return "no_key";
  const isObject = typeof cert === "object" && cert !== null;
  const text = isObject ? textOf(cert) : "";
  const parts = deviceCertMsg.parseCert(text);
  const isSigned = () => isObject && signed(cert, ctxCert, keys);
  const isNamed = names(list, id, text) || (leftAt !== undefined && parts?.deviceId === id && isSigned());
  if (!isNamed && !(mayBeOther && parts?.deviceId === id && letsIn(list, parts, text, { isSigned, now }))) {
    if (list.revoked.has(id)) return "revoked";
    if (!list.certs.has(id)) return "unlisted";
    return isObject ? "cert_not_listed" : "no_cert";
  }
  if (parts?.account !== account.toLowerCase() || parts.deviceId !== id) return "cert_parse";
  const { dkem } = cert as SignedCert;
  const kem = readBase64(dkem);
  if (!kem || deviceCertMsg.hex(kem) !== parts.kemHash) return "dkem";
  const hasLapsed = (leftAt ?? now) >= parts.expiresAt;
  if (hasLapsed && !own && parts.role !== "holder") return "expired";
  // After a move to new words, the own list still names certificates that were signed with the old ones.
  if (!own && !isSigned()) return "cert_sig";
  if (spk && spk !== parts.signedPrekey) return "spk_mismatch";
  const ch = shaHex(text);
  return {
    spk: parts.signedPrekey,
    keys: { dik: parts.identityKey, dkem: dkem as string, ch },
    hasLapsed,
  };
}

function names({ certs, revoked }: DeviceListParts, id: string, text: string): boolean {
  return !revoked.has(id) && certs.get(id) === shaHex(text);
}

/**
 * Whether an account's own devices know another one by its certificate: their last list names that very one, or it was signed since
 * the device was last removed.
 */
function letsIn(
  list: DeviceListParts | undefined,
  parts: DeviceCertParts,
  text: string,
  { isSigned, now }: { isSigned: () => boolean; now: number },
): boolean {
  if (list && names(list, parts.deviceId, text)) return true;
  return now < parts.expiresAt && parts.issuedAt > (list?.revoked.get(parts.deviceId) ?? 0) && isSigned();
}

/** Judges the certificate that a device shows of itself. Nothing when it is good under the pinned list. */
function judgeCert(cert: SignedCert, input: ShownCertInput): DeviceRefusal | "no_list" | undefined {
  const id = deviceCertMsg.parseCert(textOf(cert))?.deviceId;
  if (id === undefined) return "cert_parse";
  const list = deviceCertMsg.parseList(input.pinned ?? "");
  if (!list) return "no_list";
  // The certificate may have waited at the relay since before it was last renewed, and names the same keys.
  const isListed = list.certs.has(id) && !list.revoked.has(id);
  const verdict = judge(id, { cert }, list, input, input.own || isListed);
  if (typeof verdict === "string") return verdict;
  return verdict.hasLapsed ? "expired" : undefined;
}

/**
 * Reads a list that a peer sent inside a message; nothing unless it is good and newer than the known one. Whether a device that it names
 * again has really come back is told by its certificate, which only the relay has.
 */
function inband(
  account: string,
  list: SignedText,
  known: DeviceListParts | undefined,
  keys: AccountKeys,
): DeviceListParts | undefined {
  const parts = deviceCertMsg.parseList(textOf(list));
  if (parts?.account !== account.toLowerCase() || parts.seq <= (known?.seq ?? 0)) return undefined;
  if (isOutOfReach(parts)) return undefined;
  if ([...(known?.revoked.keys() ?? [])].some((id) => parts.certs.has(id))) return undefined;
  return signed(list, ctxList, keys) ? parts : undefined;
}

/**
 * For the relay, which sees all of an account's lists: each has the next number, and none counts after the last number there is. Whoever
 * was on an account once could use them up, and its owner would never get them off it.
 */
function skipsAhead({ arkEpoch, seq }: DeviceListParts, known: DeviceListParts | undefined): boolean {
  return seq - (known?.seq ?? 0) > mostAhead || arkEpoch - (known?.arkEpoch ?? 0) > mostAhead;
}

/** For everybody else. They may have missed any number of lists, so how far one is ahead of the last says nothing. */
function isOutOfReach({ arkEpoch, seq }: DeviceListParts, last = lastNumber): boolean {
  return Math.max(seq, arkEpoch) > last;
}

/** Drops the entries of devices that the list no longer names, or has revoked. */
function narrow<T>({ certs, revoked }: DeviceListParts, byDevice: ReadonlyMap<string, T>): Map<string, T> {
  return new Map([...byDevice].filter(([id]) => certs.has(id) && !revoked.has(id)));
}

/** Once an account's ML-DSA key is known, its Ed25519 signature alone no longer counts. */
function signed(statement: SignedText, context: string, { ed, pq }: AccountKeys): boolean {
  const message = utf8(textOf(statement));
  if (!signedBy(ed, statement.sig_ed, message)) return false;
  return !pq || pqSignedBy(pq, statement.sig_pq, message, context);
}

function textOf({ msg }: SignedText): string {
  return typeof msg === "string" ? msg : "";
}
