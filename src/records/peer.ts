import { asMap, asObject, asObjects, asText, asTexts } from "#core/json.ts";
import type { DeviceKeys } from "#crypto/devices/device-trust.ts";

// What is known of other people's accounts. All keys are in base64.

/** A device of a peer for which sessions are made. */
export interface PeerDevice {
  readonly id: string;
  /** The account's identity key when this was noted. */
  readonly pub?: string | undefined;
  /** Its signed prekey at that time. */
  readonly spk?: string | undefined;
}

export function readPeerDevices(json: unknown): readonly PeerDevice[] {
  return asObjects(json).flatMap(({ id, pub, spk }) =>
    typeof id === "string" ? { id, pub: asText(pub), spk: asText(spk) } : [],
  );
}

/** The keys with which each of a person's devices seals its previews. Earlier versions kept one key for all of them. */
export function readPreviewKeys(json: unknown): ReadonlyMap<string, string> | undefined {
  return typeof json === "string" ? new Map([["", json]]) : asObject(json) && asMap(json, asText);
}

/** What a device's certificate names, without the large ML-KEM key, which has a row of its own. */
export type CertifiedKeys = Omit<DeviceKeys, "dkem">;

function readCertifiedKeys(json: unknown): CertifiedKeys | undefined {
  const { dik, ch } = asObject(json) ?? {};
  return typeof dik === "string" && typeof ch === "string" ? { dik, ch } : undefined;
}

/** The list in which a peer has signed for its devices, and what their certificates say. */
export interface PeerDeviceList {
  /** The signed text. */
  readonly msg: string;
  /** The signed prekeys of the devices that it vouches for. */
  readonly usable: ReadonlyMap<string, string>;
  readonly keys: ReadonlyMap<string, CertifiedKeys>;
  /** The devices whose certificate has run out. */
  readonly lapsed: ReadonlySet<string>;
}

export function readPeerDeviceList(json: unknown): PeerDeviceList | undefined {
  const { msg, usable, keys, lapsed } = asObject(json) ?? {};
  if (typeof msg !== "string") return undefined;
  return {
    msg,
    usable: asMap(usable, asText),
    keys: asMap(keys, readCertifiedKeys),
    lapsed: new Set(asTexts(lapsed)),
  };
}

export function writePeerDeviceList({ msg, usable, keys, lapsed }: PeerDeviceList): object {
  const over = lapsed.size > 0 ? [...lapsed] : undefined;
  return { msg, usable: Object.fromEntries(usable), keys: Object.fromEntries(keys), lapsed: over };
}

/** The signing key of a device, since when it is known here, and when its last certificate was issued. In seconds. */
export interface DeviceSeen {
  readonly t: number;
  readonly dsk: string;
  readonly issuedAt: number;
}

export function readDeviceSeen(json: unknown): DeviceSeen | undefined {
  const { t, dsk, issuedAt } = asObject(json) ?? {};
  const isWhole = typeof t === "number" && typeof dsk === "string" && typeof issuedAt === "number";
  return isWhole ? { t, dsk, issuedAt } : undefined;
}

/** What is needed to send a peer sealed envelopes: all but the large ML-KEM key, which has a row of its own. */
export interface PeerSealInfo {
  /** X25519. */
  readonly ik: string;
  /** With "sealed" among them, the peer says that it opens such envelopes. */
  readonly caps: readonly string[];
}

export function readSealInfo(json: unknown): PeerSealInfo | undefined {
  const { ik, caps } = asObject(json) ?? {};
  if (typeof ik !== "string" || !ik) return undefined;
  return { ik, caps: asTexts(caps) };
}

/** What is known of a peer's moves to new recovery words. */
export type PeerRotation = {
  /** The last move that was accepted, and the hash of its statement. */
  readonly seq?: number;
  readonly prev?: string;
  /** The hash of each statement that was accepted, by its number. */
  readonly seen?: Readonly<Record<string, string>>;
  /** How far the last move can be trusted. */
  readonly v?: string;
  /** The sessions from before the last move haven't all ended yet. */
  readonly owed?: true;
  /** Two moves were seen for one step. */
  readonly frozen?: true;
  /** The chat that says so. */
  readonly toldIn?: string;
};

/** Where somebody's new picture lies at the relay, until it is here. */
export interface AwaitedAvatar {
  readonly blobId: string;
  readonly key: string;
}

export function readAwaitedAvatar(json: unknown): AwaitedAvatar | undefined {
  const { blobId, key } = asObject(json) ?? {};
  return typeof blobId === "string" && typeof key === "string" ? { blobId, key } : undefined;
}

/** Somebody's picture on the disk. Earlier versions kept only the path, and the key under the file's name. */
export interface KeptAvatar {
  readonly path: string;
  readonly key?: string | undefined;
}

export function readKeptAvatar(json: unknown): KeptAvatar | undefined {
  const { path, key } = asObject(json) ?? { path: json };
  return typeof path === "string" ? { path, key: asText(key) } : undefined;
}
