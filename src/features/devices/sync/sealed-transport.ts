import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { type Aes, NativeAes } from "#crypto/primitives/native-aes.ts";
import { hkdf } from "#crypto/primitives/primitives.ts";
import type { Clock } from "#platform/clock.ts";
import { type Frame, SyncFailure, type SyncTransport } from "./transport.ts";

/** The keys of one end. The other end has them the other way round. */
export interface SyncKeys {
  readonly sending: Uint8Array;
  readonly receiving: Uint8Array;
}

/** The end that the other one has found is the listener. */
export function syncKeys(secret: Uint8Array, salt: Uint8Array, label: string, listens: boolean): SyncKeys {
  const [theirs, ours] = ["listener->scanner", "scanner->listener"].map((way) =>
    hkdf(secret, `${label} ${way}`, 32, salt),
  ) as [Uint8Array, Uint8Array];
  return listens ? { sending: theirs, receiving: ours } : { sending: ours, receiving: theirs };
}

/** Each direction counts its frames, and has a key of its own. */
export function nonceOf(count: number): Uint8Array {
  const nonce = new Uint8Array(12);
  new DataView(nonce.buffer).setBigUint64(4, BigInt(count));
  return nonce;
}

const text = 0;
const bytes = 1;
const greeting = 2;
const shortest = 12 + 1 + 16;
/** Frames that are sealed or opened at once: each takes a turn of another thread. */
const atOnce = 32;
/** The other end has the same keys. */
const greetingMs = 15_000;

/** Seals every frame for the other end of a transport. One that was changed, repeated, left out or swapped ends it. */
export class SealedTransport implements SyncTransport {
  readonly frames: AsyncIterable<Frame>;
  readonly #opened: AsyncGenerator<[kind: number, payload: Uint8Array]>;
  #ended = false;
  #sent = 0;
  #last: Promise<void> = Promise.resolve();
  readonly #leaving: Promise<void>[] = [];

  private constructor(
    private readonly inner: SyncTransport,
    private readonly sending: Aes,
    private readonly receiving: Aes,
  ) {
    this.#opened = this.#open();
    this.frames = this.#contents();
  }

  static async over(inner: SyncTransport, { receiving, sending }: SyncKeys): Promise<SealedTransport> {
    return new SealedTransport(inner, await NativeAes.of(sending), await NativeAes.of(receiving));
  }

  sendText(words: string): Promise<void> {
    return this.#send(text, utf8(words));
  }

  sendBytes(payload: Uint8Array): Promise<void> {
    return this.#send(bytes, payload);
  }

  /** Shows the other end that this one has the keys, and waits for the same. Before any other frame. */
  async greet(clock: Clock): Promise<void> {
    await this.#send(greeting, Uint8Array.of(1));
    const { value } = await clock.within(greetingMs, () => this.#opened.next());
    if (value?.[0] !== greeting) throw new SyncFailure("closed");
  }

  async close(): Promise<void> {
    this.#ended = true;
    await this.#last.catch(() => {});
    await this.inner.close();
  }

  cut(): void {
    this.#ended = true;
    this.inner.cut();
  }

  async #send(kind: number, payload: Uint8Array): Promise<void> {
    if (this.#ended) throw new SyncFailure("closed");
    const nonce = nonceOf(this.#sent++);
    const plain = new Uint8Array(1 + payload.length);
    plain[0] = kind;
    plain.set(payload, 1);
    const sealing = this.sending.seal(nonce, plain);
    // A failed one leaves a gap, so that nothing may follow it.
    const leaving = this.#last.then(async () => {
      const sealed = await sealing;
      const frame = new Uint8Array(nonce.length + sealed.length);
      frame.set(nonce);
      frame.set(sealed, nonce.length);
      await this.inner.sendBytes(frame);
    });
    leaving.catch(() => {});
    this.#last = leaving;
    this.#leaving.push(leaving);
    if (this.#leaving.length > atOnce) await this.#leaving.shift();
  }

  async *#open(): AsyncGenerator<[kind: number, payload: Uint8Array]> {
    try {
      for await (const { plain } of ahead(this.#opening(), atOnce)) {
        const opened = await plain.catch(() => {
          throw new SyncFailure("the other device is not this identity, or the code was wrong");
        });
        yield [opened[0] as number, opened.subarray(1)];
      }
    } catch (error) {
      throw error instanceof SyncFailure ? error : new SyncFailure("the connection broke");
    } finally {
      this.#ended = true;
    }
  }

  /** Begins to open each frame while those before it are still being opened. */
  async *#opening(): AsyncGenerator<{ plain: Promise<Uint8Array> }> {
    let count = 0;
    for await (const frame of this.inner.frames) {
      if (typeof frame === "string" || frame.length < shortest) throw new SyncFailure("a bad frame");
      const nonce = nonceOf(count++);
      if (nonce.some((byte, at) => byte !== frame[at])) throw new SyncFailure("a frame out of order");
      const plain = this.receiving.open(nonce, frame.subarray(nonce.length));
      // Whoever listens may have gone.
      plain.catch(() => {});
      yield { plain };
    }
  }

  async *#contents(): AsyncGenerator<Frame> {
    for await (const [kind, payload] of this.#opened)
      if (kind !== greeting) yield kind === text ? fromUtf8(payload) : payload;
  }
}

/** Asks for so many items before they are needed. */
async function* ahead<T>(items: AsyncGenerator<T>, count: number): AsyncGenerator<T> {
  const asked: Promise<IteratorResult<T>>[] = [];
  for (;;) {
    while (asked.length < count) {
      const next = items.next();
      next.catch(() => {});
      asked.push(next);
    }
    const next = await asked.shift();
    if (!next || next.done) return;
    yield next.value;
  }
}
