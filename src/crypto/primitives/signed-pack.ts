import { ed25519Verify } from "./ed25519.ts";
import { fromBase64, utf8 } from "./encoding.ts";
import { sameBytes } from "./primitives.ts";

export const packMagic = utf8("VLMPK1\n");
const payloadStart = packMagic.length + 64;

/** Says in words for the user why a pack isn't taken. */
export class PackError extends Error {
  override readonly name = "PackError";
}

/**
 * What a pack holds, once one of these keys, in base64, is shown to have signed it. All downloaded content comes in such
 * packs: languages, stickers, reactions, models.
 */
export function verifiedPayload(pack: Uint8Array, keys: readonly string[]): Uint8Array {
  const payload = payloadOf(pack);
  const signature = pack.subarray(packMagic.length, payloadStart);
  if (!keys.some((key) => ed25519Verify(signature, payload, fromBase64(key))))
    throw new PackError(
      "Signature check failed — this pack was not published by Velmura, or it was modified after it was.",
    );
  return payload;
}

/** What a pack holds, without a look at its signature. */
export function payloadOf(pack: Uint8Array): Uint8Array {
  if (pack.length < payloadStart + 4 || !sameBytes(pack.subarray(0, packMagic.length), packMagic))
    throw new PackError("Not a Velmura sticker pack");
  return pack.subarray(payloadStart);
}

/** The header and the files behind it; nothing when the header is longer than the payload. */
export function splitPayload(payload: Uint8Array): { header: Uint8Array; bodies: Uint8Array } | undefined {
  const { buffer, byteOffset, length } = payload;
  const headerEnd = 4 + new DataView(buffer, byteOffset, length).getUint32(0);
  if (headerEnd > length) return undefined;
  return { header: payload.subarray(4, headerEnd), bodies: payload.subarray(headerEnd) };
}
