import type { SentFrame } from "#net/channel/frames.ts";
import type { VelmuraHttp } from "#net/http-client.ts";
import type { Fields, Json, OpenSocket, WebSocketRequest } from "#platform/platform.ts";

/** Takes WebSockets, and says on them only what the test has it say. */
export class ScriptedRelay implements Pick<VelmuraHttp, "dialSocket" | "send"> {
  /** All that were ever dialled. */
  readonly sockets: ScriptedSocket[] = [];
  /** What the next one to dial gets in place of a socket. */
  failure: Error | undefined;

  async dialSocket(request: WebSocketRequest): Promise<ScriptedSocket> {
    const { failure } = this;
    this.failure = undefined;
    if (failure) throw failure;
    const socket = new ScriptedSocket(request);
    this.sockets.push(socket);
    return socket;
  }

  async send(): Promise<never> {
    throw new Error("only sockets are scripted");
  }

  get socket(): ScriptedSocket {
    const last = this.sockets.at(-1);
    if (!last) throw new Error("nobody has dialled");
    return last;
  }
}

export class ScriptedSocket implements OpenSocket {
  readonly url: string;
  /** Doesn't answer heartbeats any more. It never ends by itself, also when the other side hangs up. */
  dead = false;
  #frames: SentFrame[] = [];
  #topic = "";
  #end = () => {};
  #ended = new Promise<void>((resolve) => {
    this.#end = resolve;
  });

  constructor(private readonly request: WebSocketRequest) {
    this.url = request.url;
  }

  /** What has come, but for heartbeats, since the test looked last: reference, event and payload. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look into whatever came.
  take(): [ref: string, event: string, payload: any][] {
    return this.#frames.splice(0).map(([, ref, , event, payload]) => [ref, event, payload]);
  }

  say(event: string, payload?: Json, ref: string | null = null, topic = this.#topic): void {
    this.sayRaw(JSON.stringify([null, ref, topic, event, payload]));
  }

  /** A part of a long frame has come. */
  sayPart(): void {
    this.request.onPart?.();
  }

  sayRaw(frame: string): void {
    this.request.onMessage(frame);
  }

  answer(ref: string, status: "ok" | "error", response: Fields = {}): void {
    this.say("phx_reply", { status, response } as Json, ref);
  }

  letIn(response: Fields = {}): void {
    this.answer("1", "ok", response);
  }

  end(): void {
    this.#end();
  }

  async send(data: string): Promise<void> {
    // A wake line sends its token, which is no frame.
    if (!data.startsWith("[")) return;
    const frame: SentFrame = JSON.parse(data);
    const [, ref, topic, event] = frame;
    if (event === "phx_join") this.#topic = topic;
    if (event !== "heartbeat") this.#frames.push(frame);
    else if (!this.dead) this.say("phx_reply", { status: "ok", response: {} }, ref, topic);
  }

  async close(): Promise<void> {}

  async closed(): Promise<{ code: number; reason: string }> {
    await this.#ended;
    return { code: 1000, reason: "" };
  }
}
