import { concatBytes } from "#crypto/primitives/primitives.ts";
import type { Socket } from "#platform/platform.ts";
import { SyncFailure, type SyncTransport } from "./transport.ts";

const shortest = 29;
const longest = 4 << 20;
/** Of bytes that wait for the socket. More in one piece would hold up the window. */
const mostWaiting = 1 << 18;

/** Splits the stream of a socket into frames, each with its length before it. */
export class SocketFrames implements SyncTransport {
  readonly frames = this.#read();
  #waiting: Uint8Array[] = [];
  #size = 0;
  #writing: Promise<void> | undefined;
  #closed = false;

  constructor(private readonly socket: Socket) {}

  /** Texts travel sealed. */
  async sendText(): Promise<void> {
    throw new SyncFailure("a bad frame");
  }

  /** What comes while the socket is busy goes out in one piece: each write may have to cross to another process. */
  async sendBytes(frame: Uint8Array): Promise<void> {
    if (this.#closed) throw new SyncFailure("closed");
    const length = new Uint8Array(4);
    new DataView(length.buffer).setUint32(0, frame.length);
    this.#waiting.push(length, frame);
    this.#size += frame.length;
    if (!this.#writing) {
      this.#writing = this.#write();
      this.#writing.catch(() => {});
    }
    if (this.#size > mostWaiting) await this.#writing;
  }

  async close(): Promise<void> {
    await this.#writing?.catch(() => {});
    this.#closed = true;
    await this.socket.close().catch(() => {});
  }

  cut(): void {
    this.#closed = true;
    void this.socket.close().catch(() => {});
  }

  async #write(): Promise<void> {
    try {
      while (this.#waiting.length > 0) {
        const piece = concatBytes(...this.#waiting);
        this.#waiting = [];
        this.#size = 0;
        await this.socket.write(piece);
      }
      this.#writing = undefined;
    } catch {
      this.#closed = true;
      throw new SyncFailure("the connection broke");
    }
  }

  async *#read(): AsyncGenerator<Uint8Array> {
    let parts: Uint8Array[] = [];
    let size = 0;
    /** Copies only what came in several pieces. */
    const take = (length: number): Uint8Array => {
      const taken: Uint8Array[] = [];
      for (let missing = length; missing > 0; ) {
        const [first = new Uint8Array(), ...rest] = parts;
        taken.push(first.subarray(0, missing));
        parts = first.length > missing ? [first.subarray(missing), ...rest] : rest;
        missing -= Math.min(missing, first.length);
      }
      size -= length;
      return taken.length === 1 ? (taken[0] as Uint8Array) : concatBytes(...taken);
    };
    let next: number | undefined;
    for (;;) {
      while (size >= (next ?? 4)) {
        const piece = take(next ?? 4);
        if (next !== undefined) {
          next = undefined;
          yield piece;
          continue;
        }
        next = new DataView(piece.buffer, piece.byteOffset).getUint32(0);
        if (next < shortest || next > longest) throw new SyncFailure("a bad frame");
      }
      const piece = await this.socket.read();
      if (!piece) return;
      parts.push(piece);
      size += piece.length;
    }
  }
}
