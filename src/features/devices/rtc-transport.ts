type Frame = string | Uint8Array;

/** What two of the user's devices tell each other over the open data channel between them. */
export class RtcTransport {
  /** In the order in which they were sent. It ends when either side closes. */
  readonly frames: ReadableStream<Frame>;
  /** None once nobody listens any more. */
  #incoming: ReadableStreamDefaultController<Frame> | undefined;

  constructor(private readonly channel: RTCDataChannel) {
    this.frames = new ReadableStream({
      start: (incoming) => {
        this.#incoming = incoming;
      },
      cancel: () => {
        this.#incoming = undefined;
      },
    });
    channel.binaryType = "arraybuffer";
    channel.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) =>
      this.#incoming?.enqueue(typeof data === "string" ? data : new Uint8Array(data));
    channel.onclose = () => this.#end();
  }

  async sendBytes(bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    this.channel.send(bytes);
  }

  async sendText(text: string): Promise<void> {
    this.channel.send(text);
  }

  /** How many bytes have yet to leave. Whoever sends much waits until they are few. */
  async buffered(): Promise<number> {
    return this.channel.bufferedAmount;
  }

  async close(): Promise<void> {
    this.#end();
    this.channel.close();
  }

  #end(): void {
    this.#incoming?.close();
    this.#incoming = undefined;
  }
}
