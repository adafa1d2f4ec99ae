import { asObject, asText, asTexts } from "#core/json.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { mlKem1024 } from "#crypto/primitives/post-quantum.ts";
import type { Json } from "#records/message.ts";
import { mapOf } from "#storage/stored-value.ts";

/** What hiding the sender from the relay takes: the keys of a peer's account, in base64, and its word that it can. */
export interface PeerSealInfo {
  /** X25519. */
  readonly ik: string;
  /** ML-KEM-1024. */
  readonly ek?: string | undefined;
  readonly caps: readonly string[];
}

export function canSeal(info: PeerSealInfo | undefined): info is PeerSealInfo & { ek: string } {
  return info?.ek !== undefined && info.caps.includes("sealed");
}

export function readSealInfo(value: unknown): PeerSealInfo | undefined {
  const { ik, ek, caps } = asObject(value) ?? {};
  if (typeof ik !== "string" || !ik) return undefined;
  return { ik, ek: asText(ek) || undefined, caps: asTexts(caps) };
}

/** What a peer announces of itself. An identity key that is known already counts more than the announced one. */
export function announcedSealInfo(control: Json, knownKey: string | undefined): PeerSealInfo | undefined {
  const caps = Array.isArray(control.caps) ? asTexts(control.caps) : ["sealed"];
  const [ik, ek] = [knownKey ?? asText(control.ik), asText(control.ek)];
  if (!ik || !ek || !haveSealingSizes(readBase64(ik), readBase64(ek))) return undefined;
  return { ik, ek, caps };
}

export function haveSealingSizes(ik: Uint8Array | undefined, ek: Uint8Array | undefined): boolean {
  return ik?.length === 32 && ek?.length === mlKem1024.params.ekBytes;
}

export function sameSealInfo(one: PeerSealInfo | undefined, other: PeerSealInfo): boolean {
  return one?.ik === other.ik && one.ek === other.ek && one.caps.join() === other.caps.join();
}

/** As the key store has them, by account. */
export const sealInfos = mapOf(readSealInfo);
