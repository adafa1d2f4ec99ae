import { randomBytes } from "node:crypto";
import { openMedia, pieceOverhead } from "#crypto/media/media.ts";
import { decodeMediaKey, type MediaV2Key, mediaChunkSize } from "#crypto/media/media-key.ts";
import { openMediaChunk, sealedPlace } from "#crypto/media/media-v2.ts";
import {
  type Files,
  type OpenStream,
  PlatformError,
  type StreamSource,
  type Streams,
} from "../../platform.ts";

/** In all streams together. A player asks for the same place several times over. */
const mostCachedChunks = 4;

/** Plain bytes that can be read from any place on. */
export interface Seekable {
  readonly size: number;
  readonly contentType: string;
  /** From the first to the last byte, both included. */
  read(first: number, last: number): AsyncGenerator<Uint8Array>;
}

/**
 * Opens files that were sealed in chunks as far as a player asks for them, from the disk or else from the relay. One that was
 * sealed in one piece lies on the disk, and counts as a single chunk.
 */
export class MediaStreams implements Streams {
  /** By their addresses. */
  readonly #open = new Map<string, Seekable>();
  /** By address and index, the oldest first. Whoever asks while a chunk is on its way waits for the same one. */
  readonly #chunks = new Map<string, Promise<Uint8Array>>();

  constructor(private readonly files: Files) {}

  async open(source: StreamSource): Promise<OpenStream> {
    const key = decodeMediaKey(source.key);
    const address = `/stream/${randomBytes(16).toString("hex")}`;
    const { size, chunkSize, load } = key
      ? { size: key.size, chunkSize: mediaChunkSize, load: (at: number) => this.#load(source, key, at) }
      : await this.#inOnePiece(source);
    this.#open.set(address, {
      size,
      contentType: source.contentType,
      read: (first, last) => this.#read(address, load, chunkSize, first, last),
    });
    return { address, close: async () => this.#close(address) };
  }

  at(address: string): Seekable | undefined {
    return this.#open.get(address);
  }

  stop(): void {
    this.#open.clear();
    this.#chunks.clear();
  }

  #close(address: string): void {
    this.#open.delete(address);
    for (const name of this.#chunks.keys()) if (name.startsWith(address)) this.#chunks.delete(name);
  }

  async #inOnePiece({ key, paths }: StreamSource) {
    for (const path of paths) {
      const file = await this.files.stat(path);
      const load = async () => openMedia(await this.files.read(path), key);
      if (file) return { size: file.size - pieceOverhead, chunkSize: file.size, load };
    }
    throw new PlatformError("missing", "not here");
  }

  async *#read(
    address: string,
    load: (index: number) => Promise<Uint8Array>,
    chunkSize: number,
    first: number,
    last: number,
  ) {
    for (let index = Math.floor(first / chunkSize); index * chunkSize <= last; index++) {
      // An answer that is under way ends with its stream.
      if (!this.#open.has(address)) throw new PlatformError("gone", "the stream is closed");
      const chunk = await this.#cached(`${address}#${index}`, () => load(index));
      const start = index * chunkSize;
      yield chunk.subarray(Math.max(0, first - start), last + 1 - start);
    }
  }

  #cached(name: string, load: () => Promise<Uint8Array>): Promise<Uint8Array> {
    const chunk = this.#chunks.get(name) ?? load();
    this.#chunks.set(name, chunk);
    const [oldest = ""] = this.#chunks.keys();
    if (this.#chunks.size > mostCachedChunks) this.#chunks.delete(oldest);
    chunk.catch(() => this.#chunks.delete(name));
    return chunk;
  }

  async #load({ fetchRange, paths }: StreamSource, key: MediaV2Key, index: number): Promise<Uint8Array> {
    const { from, length } = sealedPlace(index, key.size);
    for (const path of paths) {
      try {
        return await openMediaChunk(key, index, await this.#readFile(path, from, length));
      } catch {
        // The file isn't there, hasn't grown that far, or is damaged at this place. The next source may have it.
      }
    }
    if (!fetchRange) throw new PlatformError("missing", `chunk ${index} not here`);
    const sealed = await fetchRange(from, from + length - 1);
    if (sealed.length !== length)
      throw new PlatformError("failed", `chunk ${index}: a range of the wrong length`);
    return openMediaChunk(key, index, sealed);
  }

  async #readFile(path: string, from: number, length: number): Promise<Uint8Array> {
    const file = await this.files.open(path, "read");
    try {
      if (file.size < from + length) throw new PlatformError("missing", "the file ends before that");
      return await file.read(from, length);
    } finally {
      await file.close();
    }
  }
}
