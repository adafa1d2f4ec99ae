import { fromBase64, toBase64 } from "../primitives/encoding.ts";
import { NativeAes } from "../primitives/native-aes.ts";
import { concatBytes, randomBytes } from "../primitives/primitives.ts";
import { decodeMediaKey, type MediaV2Key } from "./media-key.ts";
import { type FileWork, openedChunks, type Reader, sealMediaFile, type Writer } from "./media-v2.ts";

const nonceSize = 12;
const tagSize = 16;
/** How much longer what is sealed in one piece gets. */
export const pieceOverhead = nonceSize + tagSize;

/** A fresh key for what is sealed in one piece. */
export function newMediaKey(): string {
  return toBase64(randomBytes(32));
}

/** Seals a picture or another blob in one piece, under a fresh key unless one is given. */
export async function sealMedia(
  plain: Uint8Array,
  keyB64 = newMediaKey(),
): Promise<{ blob: Uint8Array; keyB64: string }> {
  const aes = await NativeAes.of(fromBase64(keyB64));
  const nonce = randomBytes(nonceSize);
  return { blob: concatBytes(nonce, await aes.seal(nonce, plain)), keyB64 };
}

/**
 * What stands first in a blob that was sealed in one piece, of which this is the start. With another key, or where it was changed, it
 * gives noise and doesn't fail.
 */
export async function peekMedia(start: Uint8Array, keyB64: string): Promise<Uint8Array> {
  // As GCM counts: what it seals begins with the second block.
  const counter = concatBytes(start.subarray(0, nonceSize), new Uint8Array([0, 0, 0, 2]));
  const key = fromBase64(keyB64) as BufferSource;
  const aes = await crypto.subtle.importKey("raw", key, "AES-CTR", false, ["decrypt"]);
  const how = { name: "AES-CTR", counter: counter as BufferSource, length: 32 };
  return new Uint8Array(await crypto.subtle.decrypt(how, aes, start.subarray(nonceSize) as BufferSource));
}

/** Opens what is held in memory, in one piece or in chunks: the key text tells. */
export async function openMedia(blob: Uint8Array, keyText: string): Promise<Uint8Array> {
  const chunked = decodeMediaKey(keyText);
  if (chunked) return openChunked(blob, chunked);
  if (blob.length < pieceOverhead) throw new Error("blob too short");
  const aes = await NativeAes.of(fromBase64(keyText));
  return aes.open(blob.subarray(0, nonceSize), blob.subarray(nonceSize));
}

/** Seals anew in chunks what was sealed in one piece and turned out too large for one request. */
export async function toParts(
  sealed: Reader,
  keyText: string,
  parts: Writer,
  work?: FileWork,
): Promise<MediaV2Key> {
  if (decodeMediaKey(keyText)) throw new Error("already sealed in parts");
  const plain = await openMedia(await sealed.read(0, sealed.size), keyText);
  return sealMediaFile(inMemory(plain), parts, work);
}

async function openChunked(blob: Uint8Array, key: MediaV2Key): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of openedChunks(inMemory(blob), key)) chunks.push(chunk);
  return concatBytes(...chunks);
}

function inMemory(bytes: Uint8Array): Reader {
  return { size: bytes.length, read: async (from, length) => bytes.subarray(from, from + length) };
}
