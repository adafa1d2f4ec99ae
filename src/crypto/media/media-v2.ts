import { utf8 } from "../primitives/encoding.ts";
import { type Aes, NativeAes } from "../primitives/native-aes.ts";
import { concatBytes, randomBytes, sha256 } from "../primitives/primitives.ts";
import { type MediaV2Key, mediaChunkSize, mediaChunksOf, mediaTagSize } from "./media-key.ts";

const aadPrefix = utf8("vlm-media-v2");

export interface Reader {
  readonly size: number;
  read(from: number, length: number): Promise<Uint8Array>;
}

export interface Writer {
  write(from: number, data: Uint8Array): Promise<void>;
}

/** By default the work uses WebCrypto. A job thread passes in its faster, synchronous ciphers. */
export interface FileWork {
  readonly signal?: AbortSignal | undefined;
  readonly aes?: (key: Uint8Array) => Aes | Promise<Aes>;
  readonly digest?: (bytes: Uint8Array) => Uint8Array | Promise<Uint8Array>;
}

/** Seals a file in chunks under a fresh key, which it gives. */
export async function sealMediaFile(
  plain: Reader,
  sealed: Writer,
  { signal, aes: makeAes = NativeAes.of, digest = nativeDigest }: FileWork = {},
): Promise<MediaV2Key> {
  const { size } = plain;
  if (size === 0) throw new Error("empty item");
  const n = mediaChunksOf(size);
  const key = randomBytes(32);
  const np = randomBytes(8);
  const aes = await makeAes(key);
  const digests: Uint8Array[] = [];
  for (let index = 0; index < n; index++) {
    signal?.throwIfAborted();
    const { from, length } = plainPlace(index, size);
    const { nonce, aad } = place(np, index, n);
    const chunk = await aes.seal(nonce, await readWhole(plain, from, length), aad);
    digests.push(await digest(chunk));
    await sealed.write(sealedPlace(index, size).from, chunk);
  }
  return { key, np, n, size, root: sha256(...digests) };
}

/** The plain chunks of a sealed file, one after the other. */
export async function* openedChunks(
  sealed: Reader,
  { key, np, n, size }: MediaV2Key,
  { signal, aes: makeAes = NativeAes.of }: FileWork = {},
): AsyncGenerator<Uint8Array> {
  if (sealed.size !== size + mediaTagSize * n) throw new Error("object length");
  const aes = await makeAes(key);
  for (let index = 0; index < n; index++) {
    signal?.throwIfAborted();
    const { from, length } = sealedPlace(index, size);
    yield await openChunk(aes, np, n, index, await readWhole(sealed, from, length));
  }
}

/** One sealed chunk by itself, as a player needs it that starts in the middle. */
export async function openMediaChunk(
  { key, np, n }: MediaV2Key,
  index: number,
  chunk: Uint8Array,
): Promise<Uint8Array> {
  return openChunk(await NativeAes.of(key), np, n, index, chunk);
}

/**
 * The hash over a sealed file's chunks, which must match the key's `root` before the file is opened. Ignores bytes
 * after the last chunk.
 */
export async function mediaRootOf(
  sealed: Reader,
  { size, n }: Pick<MediaV2Key, "size" | "n">,
  { signal, digest = nativeDigest }: FileWork = {},
): Promise<Uint8Array> {
  const digests: Uint8Array[] = [];
  for (let index = 0; index < n; index++) {
    signal?.throwIfAborted();
    const { from, length } = sealedPlace(index, size);
    digests.push(await digest(await readWhole(sealed, from, length)));
  }
  return sha256(...digests);
}

async function openChunk(aes: Aes, np: Uint8Array, n: number, index: number, chunk: Uint8Array) {
  if (chunk.length <= mediaTagSize) throw new Error("chunk too short");
  const { nonce, aad } = place(np, index, n);
  return aes.open(nonce, chunk, aad);
}

/** Binds each chunk to its place, and the last one to being the last. */
function place(np: Uint8Array, index: number, n: number) {
  const numbers = new DataView(new ArrayBuffer(9));
  numbers.setUint32(0, index);
  numbers.setUint32(4, n);
  numbers.setUint8(8, index === n - 1 ? 1 : 0);
  const bytes = new Uint8Array(numbers.buffer);
  return { nonce: concatBytes(np, bytes.subarray(0, 4)), aad: concatBytes(aadPrefix, bytes) };
}

function plainPlace(index: number, size: number) {
  const from = index * mediaChunkSize;
  return { from, length: Math.min(mediaChunkSize, size - from) };
}

/** Where a chunk lies in the sealed file of so many plain bytes. */
export function sealedPlace(index: number, size: number) {
  const { from, length } = plainPlace(index, size);
  return { from: from + index * mediaTagSize, length: length + mediaTagSize };
}

async function readWhole(from: Reader, at: number, length: number): Promise<Uint8Array> {
  const bytes = await from.read(at, length);
  if (bytes.length !== length) throw new Error("the file ended early");
  return bytes;
}

async function nativeDigest(bytes: Uint8Array): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as BufferSource));
}
