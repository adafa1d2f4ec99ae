import type { WebSocket } from "ws";
import { unlessOver } from "#platform/over.ts";
import type { Relay } from "../../relay.ts";
import { NoRoom } from "../shares/disk-share.ts";
import type { Connection } from "../shares/shares.ts";
import { type Fields, readOutside } from "./calls.ts";
import { Given } from "./given.ts";
import { Refusal } from "./refusal.ts";
import { WatchedSocket } from "./watched-socket.ts";

/** Anybody may connect, and has nothing long to say before they have joined. */
const longestBeforeJoining = 16_000;
const longestName = 200;

/**
 * One WebSocket that speaks in frames: join reference, reference, topic, event and payload. Each frame that asks
 * for something is answered under its own reference, once what came of it is on disk.
 */
export abstract class FrameSocket extends WatchedSocket {
  protected joined = false;
  /** The line into the internet by which the other side has come. */
  get address(): string {
    return this.connection.line.name;
  }

  constructor(
    protected readonly relay: Relay,
    socket: WebSocket,
    protected readonly connection: Connection,
    protected readonly topic: string,
  ) {
    super(socket);
    socket.on("message", (data) => {
      const frame = data as Buffer;
      if (!this.joined && frame.length > longestBeforeJoining) socket.terminate();
      else void unlessOver(connection.turn(() => this.#take(frame), frame.length));
    });
  }

  /** Lets the other side in or refuses it. */
  protected abstract join(given: Given): Fields;
  /** Does what a joined one asks for. */
  protected abstract push(event: string, given: Given): void;
  /** The other side knows that it has joined. */
  protected ready(): void {}

  /** How much the other side hasn't taken yet. */
  protected get unread(): number {
    return this.socket.bufferedAmount;
  }

  /** Ends the connection, and says why the other side isn't to come back by itself. */
  turnAway(reason: string): void {
    const refusal = { status: "error", response: { reason } };
    this.socket.send(JSON.stringify([null, null, this.topic, "phx_reply", refusal]));
    this.close();
  }

  /** Settles when the connection has taken it. */
  send(event: string, payload: Fields): Promise<void> {
    return new Promise((resolve) => {
      this.socket.send(JSON.stringify([null, null, this.topic, event, payload]), () => resolve());
    });
  }

  async #take(bytes: Uint8Array): Promise<void> {
    // Frames that still arrive after we have closed the connection are ignored.
    if (!this.open) return;
    const frame = read(bytes);
    if (!frame) return this.socket.close(1002);
    const reply = (status: "ok" | "error", response: Fields) => {
      if (this.relay.test?.withheld(frame.event)) return;
      const { joinRef, ref, topic } = frame;
      this.socket.send(JSON.stringify([joinRef, ref, topic, "phx_reply", { status, response }]));
    };
    try {
      const response = await this.relay.carryOut(() => this.#answer(frame));
      reply("ok", response);
      if (frame.topic !== this.topic || frame.event !== "phx_join") return;
      this.joined = true;
      this.ready();
    } catch (error) {
      if (error instanceof Refusal) return reply("error", { reason: error.code, ...error.more });
      // Close without an answer, so that the client sends the frame again on a new connection.
      if (!(error instanceof NoRoom)) this.relay.failed(this.topic.split(":")[0] ?? "", error);
      this.socket.close(1011);
    }
  }

  #answer({ topic, event, payload }: Frame): Fields {
    if (topic === "phoenix") return {};
    if (topic !== this.topic) throw new Refusal(403, "unmatched_topic");
    const given = new Given(payload);
    if (event === "phx_join") return this.join(given);
    if (!this.joined) throw new Refusal(403, "not_joined");
    this.push(event, given);
    return {};
  }
}

interface Frame {
  joinRef: string | null;
  ref: string | null;
  topic: string;
  event: string;
  payload: unknown;
}

function read(bytes: Uint8Array): Frame | undefined {
  try {
    const frame: unknown = readOutside(bytes);
    if (!Array.isArray(frame)) return undefined;
    const [joinRef, ref, topic, event, payload] = frame;
    // These are echoed in the answer, so only short strings are allowed.
    const plain = [joinRef ?? "", ref ?? "", topic, event].every(
      (part) => typeof part === "string" && part.length <= longestName,
    );
    return plain ? { joinRef, ref, topic, event, payload } : undefined;
  } catch {
    return undefined;
  }
}
