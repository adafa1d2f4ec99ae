import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, concatBytes } from "@noble/hashes/utils.js";
import { b64u, unb64u } from "./encoding.ts";

const chunkSize = 1_048_576;
const tagSize = 16;
const aadPrefix = new TextEncoder().encode("vlm-media-v2");

/** What opens a file that was sealed in chunks, and what its sealed bytes must add up to. */
export interface MediaV2Key {
  key: Uint8Array;
  np: Uint8Array;
  n: number;
  size: number;
  root: Uint8Array;
}

export interface Reader {
  readonly size: number;
  read(from: number, length: number): Promise<Uint8Array>;
}

export interface Writer {
  write(from: number, data: Uint8Array): Promise<void>;
}

export function encodeMediaKey({ key, np, n, size, root }: MediaV2Key): string {
  return `v2:${b64u(key)}:${b64u(np)}:${n}:${size}:${b64u(root)}`;
}

/** Nothing for whatever isn't the text of such a key. */
export function decodeMediaKey(text: string): MediaV2Key | undefined {
  const fields = /^v2:([^:]*):([^:]*):(\d+):(\d+):([^:]*)$/.exec(text);
  if (!fields) return undefined;
  const [, key = "", np = "", n, size, root = ""] = fields;
  try {
    const found = { key: unb64u(key), np: unb64u(np), n: Number(n), size: Number(size), root: unb64u(root) };
    const sound =
      found.key.length === 32 &&
      found.np.length === 8 &&
      found.root.length === 32 &&
      found.size >= 1 &&
      found.n === chunksOf(found.size);
    return sound ? found : undefined;
  } catch {
    return undefined;
  }
}

export async function sealMedia(plain: Reader, sealed: Writer, signal?: AbortSignal): Promise<MediaV2Key> {
  if (plain.size === 0) throw new Error("empty item");
  const n = chunksOf(plain.size);
  const key = crypto.getRandomValues(new Uint8Array(32));
  const np = crypto.getRandomValues(new Uint8Array(8));
  const cipher = await chunkCipher(key, np, n);
  const root = sha256.create();
  for (let index = 0; index < n; index++) {
    signal?.throwIfAborted();
    const chunk = await readAll(
      plain,
      index * chunkSize,
      Math.min(chunkSize, plain.size - index * chunkSize),
    );
    const sealedChunk = await cipher.seal(index, chunk);
    root.update(await digest(sealedChunk));
    await sealed.write(index * (chunkSize + tagSize), sealedChunk);
  }
  return { key, np, n, size: plain.size, root: root.digest() };
}

export async function openMedia(
  sealed: Reader,
  plain: Writer,
  key: MediaV2Key,
  signal?: AbortSignal,
): Promise<void> {
  let at = 0;
  for await (const chunk of plainChunks(sealed, key, signal)) {
    await plain.write(at, chunk);
    at += chunk.length;
  }
}

/** SHA-256 of what a sealed file holds, in lower-case hex. */
export async function plainDigest(sealed: Reader, key: MediaV2Key, signal?: AbortSignal): Promise<string> {
  const sum = sha256.create();
  for await (const chunk of plainChunks(sealed, key, signal)) sum.update(chunk);
  return bytesToHex(sum.digest());
}

async function* plainChunks(
  sealed: Reader,
  key: MediaV2Key,
  signal?: AbortSignal,
): AsyncGenerator<Uint8Array> {
  if (sealed.size !== key.size + tagSize * key.n) throw new Error("object length");
  const cipher = await chunkCipher(key.key, key.np, key.n);
  for (let index = 0; index < key.n; index++) {
    signal?.throwIfAborted();
    const from = index * (chunkSize + tagSize);
    const length = Math.min(chunkSize + tagSize, sealed.size - from);
    yield await cipher.open(index, await readAll(sealed, from, length));
  }
}

/** Each chunk is bound to its place, and the last one to being the last. */
async function chunkCipher(key: Uint8Array, np: Uint8Array, n: number) {
  const aes = await crypto.subtle.importKey("raw", key as BufferSource, "AES-GCM", false, [
    "encrypt",
    "decrypt",
  ]);
  const place = (index: number) => {
    const numbers = new DataView(new ArrayBuffer(9));
    numbers.setUint32(0, index);
    numbers.setUint32(4, n);
    numbers.setUint8(8, index === n - 1 ? 1 : 0);
    const bytes = new Uint8Array(numbers.buffer);
    return {
      name: "AES-GCM",
      iv: concatBytes(np, bytes.subarray(0, 4)) as BufferSource,
      additionalData: concatBytes(aadPrefix, bytes) as BufferSource,
    };
  };
  return {
    seal: async (index: number, chunk: Uint8Array) =>
      new Uint8Array(await crypto.subtle.encrypt(place(index), aes, chunk as BufferSource)),
    open: async (index: number, chunk: Uint8Array) =>
      new Uint8Array(await crypto.subtle.decrypt(place(index), aes, chunk as BufferSource)),
  };
}

async function readAll(from: Reader, at: number, length: number): Promise<Uint8Array> {
  const bytes = await from.read(at, length);
  if (bytes.length !== length) throw new Error("the file ended early");
  return bytes;
}

async function digest(bytes: Uint8Array): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as BufferSource));
}

function chunksOf(size: number): number {
  return Math.ceil(size / chunkSize);
}
