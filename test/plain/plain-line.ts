import { WebSocket } from "ws";
import type { Fields } from "#relay/server/requests/calls.ts";

interface FrameReply {
  status: "ok" | "error";
  // biome-ignore lint/suspicious/noExplicitAny: tests look into whatever came.
  response: any;
}

/** One socket to the relay, frame by frame. */
export class Line {
  joining: FrameReply = { status: "error", response: {} };
  readonly closed: Promise<void>;
  #lastRef = 0;
  #replies = new Map<string, (reply: FrameReply) => void>();
  // biome-ignore lint/suspicious/noExplicitAny: tests look into whatever came.
  #heard: { event: string; payload: any }[] = [];
  #listeners = new Set<() => void>();

  private constructor(
    private readonly socket: WebSocket,
    private readonly topic: string,
  ) {
    this.closed = new Promise((resolve) => socket.once("close", () => resolve()));
    socket.on("message", (data) => {
      const [, ref, , event, payload] = JSON.parse(String(data));
      if (event === "phx_reply") this.#answered(ref, payload);
      else this.#heard.push({ event, payload });
      for (const listen of this.#listeners) listen();
    });
    socket.on("error", () => {});
  }

  static async open(url: string, topic: string, headers: Record<string, string> = {}): Promise<Line> {
    const socket = new WebSocket(`${url.replace("http", "ws")}`, { headers });
    const line = new Line(socket, topic);
    await new Promise((resolve, reject) => socket.once("open", resolve).once("error", reject));
    return line;
  }

  /** Settles with the relay's reply. */
  push(event: string, payload: Fields, topic = this.topic): Promise<FrameReply> {
    const ref = String(++this.#lastRef);
    return new Promise((resolve) => {
      this.#replies.set(ref, resolve);
      this.say(JSON.stringify(["1", ref, topic, event, payload]));
    });
  }

  /** Sends anything. */
  say(text: string): void {
    this.socket.send(text);
  }

  /** Waits for so many events of a kind, and takes them. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look into whatever came.
  async hears(event: string, count = 1): Promise<any[]> {
    const mine = () => this.#heard.filter((one) => one.event === event);
    while (mine().length < count) {
      await new Promise<void>((resolve) => {
        const listen = () => {
          this.#listeners.delete(listen);
          resolve();
        };
        this.#listeners.add(listen);
      });
    }
    const taken = mine().slice(0, count);
    this.#heard = this.#heard.filter((one) => !taken.includes(one));
    return taken.map(({ payload }) => payload);
  }

  #answered(ref: string, reply: FrameReply): void {
    this.#replies.get(ref)?.(reply);
    this.#replies.delete(ref);
  }

  close(): Promise<void> {
    this.socket.close();
    return this.closed;
  }

  /** Takes nothing more, as a computer that sleeps. */
  pause(): void {
    this.socket.pause();
  }

  resume(): void {
    this.socket.resume();
  }

  /** Ends without a word, as when a computer loses its network. */
  break(): Promise<void> {
    this.socket.terminate();
    return this.closed;
  }
}
