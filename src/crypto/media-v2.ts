import { utf8 } from "./encoding.ts";
import { type MediaV2Key, mediaChunkSize, mediaChunksOf } from "./media-key.ts";
import { type Aes, NativeAes } from "./native-aes.ts";
import { concatBytes, randomBytes, sha256 } from "./primitives.ts";

const tagSize = 16;
const aadPrefix = utf8("vlm-media-v2");

/** Chunks in work at once: the machine reads, seals and writes them side by side. */
const atOnce = 4;

export interface Reader {
  readonly size: number;
  read(from: number, length: number): Promise<Uint8Array>;
}

export interface Writer {
  write(from: number, data: Uint8Array): Promise<void>;
}

export interface FileWork {
  readonly signal?: AbortSignal | undefined;
  /** A thread of its own may have a faster way. */
  readonly aes?: (key: Uint8Array) => Aes | Promise<Aes>;
}

/** Seals a file in chunks under a fresh key, which it gives. */
export async function sealMediaFile(
  plain: Reader,
  sealed: Writer,
  { signal, aes: makeAes = NativeAes.of }: FileWork = {},
): Promise<MediaV2Key> {
  const { size } = plain;
  if (size === 0) throw new Error("empty item");
  const n = mediaChunksOf(size);
  const [key, np] = [randomBytes(32), randomBytes(8)];
  const aes = await makeAes(key);
  const digests = inOrder(n, signal, async (index) => {
    const { from, length } = plainPlace(index, size);
    const { nonce, aad } = place(np, index, n);
    const chunk = await aes.seal(nonce, await readWhole(plain, from, length), aad);
    const [sum] = await Promise.all([digest(chunk), sealed.write(sealedPlace(index, size).from, chunk)]);
    return sum;
  });
  return { key, np, n, size, root: await rootOf(digests) };
}

export async function openMediaFile(
  sealed: Reader,
  plain: Writer,
  key: MediaV2Key,
  work: FileWork = {},
): Promise<void> {
  const open = await opener(sealed, key, work);
  const written = inOrder(key.n, work.signal, async (index) =>
    plain.write(plainPlace(index, key.size).from, await open(index)),
  );
  for await (const _ of written);
}

/** The plain chunks of a sealed file, one after the other. */
export async function* openedChunks(
  sealed: Reader,
  key: MediaV2Key,
  work: FileWork = {},
): AsyncGenerator<Uint8Array> {
  yield* inOrder(key.n, work.signal, await opener(sealed, key, work));
}

/** One sealed chunk by itself, as a player needs it that starts in the middle. */
export async function openMediaChunk(
  { key, np, n }: MediaV2Key,
  index: number,
  chunk: Uint8Array,
): Promise<Uint8Array> {
  return openChunk(await NativeAes.of(key), np, n, index, chunk);
}

/** What a sealed file must match before its key is trusted with it. Reads no further than the chunks go. */
export async function mediaRootOf(
  sealed: Reader,
  { size, n }: Pick<MediaV2Key, "size" | "n">,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  return rootOf(
    inOrder(n, signal, async (index) => {
      const { from, length } = sealedPlace(index, size);
      return digest(await readWhole(sealed, from, length));
    }),
  );
}

async function opener(
  sealed: Reader,
  { key, np, n, size }: MediaV2Key,
  { aes: makeAes = NativeAes.of }: FileWork,
) {
  if (sealed.size !== size + tagSize * n) throw new Error("object length");
  const aes = await makeAes(key);
  return async (index: number) => {
    const { from, length } = sealedPlace(index, size);
    return openChunk(aes, np, n, index, await readWhole(sealed, from, length));
  };
}

async function openChunk(aes: Aes, np: Uint8Array, n: number, index: number, chunk: Uint8Array) {
  if (chunk.length <= tagSize) throw new Error("chunk too short");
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

function sealedPlace(index: number, size: number) {
  const { from, length } = plainPlace(index, size);
  return { from: from + index * tagSize, length: length + tagSize };
}

/** Does the work for a few chunks at once and gives the results in order. Nothing runs on after its end. */
async function* inOrder<T>(
  n: number,
  signal: AbortSignal | undefined,
  work: (index: number) => Promise<T>,
): AsyncGenerator<T> {
  const running: Promise<T>[] = [];
  try {
    for (let begun = 0; begun < n || running.length > 0; ) {
      signal?.throwIfAborted();
      while (begun < n && running.length < atOnce) {
        const next = work(begun++);
        // One that fails early is heard when its turn comes.
        next.catch(() => {});
        running.push(next);
      }
      yield await (running[0] as Promise<T>);
      running.shift();
    }
  } finally {
    await Promise.allSettled(running);
  }
}

async function rootOf(digests: AsyncIterable<Uint8Array>): Promise<Uint8Array> {
  const all: Uint8Array[] = [];
  for await (const one of digests) all.push(one);
  return sha256(...all);
}

async function readWhole(from: Reader, at: number, length: number): Promise<Uint8Array> {
  const bytes = await from.read(at, length);
  if (bytes.length !== length) throw new Error("the file ended early");
  return bytes;
}

async function digest(bytes: Uint8Array): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as BufferSource));
}
