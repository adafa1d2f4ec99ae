import { asText, asTexts } from "#core/json.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { mlKem1024 } from "#crypto/primitives/post-quantum.ts";
import type { Json } from "#records/message.ts";
import type { PeerSealInfo } from "#records/peer.ts";

/**
 * What a peer announces of itself. An identity key that is known already counts more than the announced one. Both of its keys come from the
 * same words, so beside another one `ek` is worth nothing: it may be from before the peer moved.
 */
export function announcedSealInfo(
  control: Json,
  knownKey: string | undefined,
): (PeerSealInfo & { ek: string | undefined }) | undefined {
  const caps = Array.isArray(control.caps) ? asTexts(control.caps) : ["sealed"];
  const ik = knownKey ?? asText(control.ik);
  const ek = asText(control.ek);
  if (!ik || !ek || !haveSealingSizes(readBase64(ik), readBase64(ek))) return undefined;
  return { ik, ek: ik === (asText(control.ik) ?? ik) ? ek : undefined, caps };
}

export function haveSealingSizes(ik: Uint8Array | undefined, ek: Uint8Array | undefined): boolean {
  return ik?.length === 32 && ek?.length === mlKem1024.params.ekBytes;
}
