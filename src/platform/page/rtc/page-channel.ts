import type { DataChannel } from "../../rtc.ts";

type Frame = string | Uint8Array;

export class PageChannel implements DataChannel {
  /** A sender waits above so many bytes, until a quarter of them is left. */
  static readonly #most = 1 << 20;

  readonly frames: AsyncIterable<Frame>;
  readonly opened: Promise<void>;
  /** None once nobody listens any more. */
  #incoming: ReadableStreamDefaultController<Frame> | undefined;
  readonly #closed: Promise<void>;
  #room = Promise.resolve();
  #stopWaiting = () => {};

  constructor(private readonly channel: RTCDataChannel) {
    const incoming = new ReadableStream<Frame>({
      start: (incoming) => {
        this.#incoming = incoming;
      },
      cancel: () => {
        this.#incoming = undefined;
      },
    });
    this.frames = PageChannel.#read(incoming.getReader());
    channel.binaryType = "arraybuffer";
    channel.bufferedAmountLowThreshold = PageChannel.#most / 4;
    channel.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) =>
      this.#incoming?.enqueue(typeof data === "string" ? data : new Uint8Array(data));
    const next = (event: string) =>
      new Promise<void>((resolve) => channel.addEventListener(event, () => resolve(), { once: true }));
    this.#closed = next("close");
    this.opened =
      channel.readyState === "open"
        ? Promise.resolve()
        : Promise.race([next("open"), this.#closed.then(() => Promise.reject(new Error("closed")))]);
    // Whoever opens the connection may have given up meanwhile.
    this.opened.catch(() => {});
    this.#closed.then(() => this.#end());
  }

  async send(frame: Frame): Promise<void> {
    await this.#room;
    this.channel.send(frame as string);
    if (this.channel.bufferedAmount <= PageChannel.#most) return;
    this.#room = new Promise<void>((resolve) => {
      this.channel.addEventListener("bufferedamountlow", () => resolve(), { once: true });
      this.#stopWaiting = resolve;
    });
    await this.#room;
  }

  /** The connection may be closed afterwards: what was sent has arrived, or the other side is gone. */
  async close(): Promise<void> {
    this.#end();
    this.channel.close();
    await Promise.race([this.#closed, new Promise((resolve) => setTimeout(resolve, 5000))]);
  }

  /** Not every browser can iterate a stream itself. */
  static async *#read(frames: ReadableStreamDefaultReader<Frame>): AsyncGenerator<Frame> {
    try {
      for (let next = await frames.read(); !next.done; next = await frames.read()) yield next.value;
    } finally {
      await frames.cancel();
    }
  }

  /** Nobody is left waiting: while the other side has vanished, the browser closes nothing that still has something to send. */
  #end(): void {
    this.#incoming?.close();
    this.#incoming = undefined;
    this.#stopWaiting();
  }
}
