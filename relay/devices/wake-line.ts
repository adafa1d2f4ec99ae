import type { WebSocket } from "ws";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import { WatchedSocket } from "../server/watched-socket.ts";
import type { Sleeper } from "./push.ts";

const wakePause = 10_000;
/** Tells the other side not to come back with this token. */
const unknownToken = 1008;

/** The socket of a device that is locked or has no window. Its first frame is a push token; later ones mean nothing. */
export class WakeLine extends WatchedSocket {
  #known: (Sleeper & { digest: Uint8Array }) | undefined;
  #wokenAt = Number.NEGATIVE_INFINITY;
  #looked = false;

  constructor(
    private readonly relay: Relay,
    socket: WebSocket,
  ) {
    super(socket);
    socket.once("message", (token) => this.#admit(digestOf(String(token))));
    socket.once("close", () => this.#known && relay.push.remove(this.#known, this));
  }

  async wake(): Promise<void> {
    const { clock, push, store } = this.relay;
    const known = this.#known;
    if (!known || clock.steady() - this.#wokenAt < wakePause) return;
    const now = push.sleeperOf(known.digest);
    if (now?.account !== known.account || now.device !== known.device) return this.socket.close(unknownToken);
    this.#wokenAt = clock.steady();
    try {
      await store.onDisk();
      this.socket.send(JSON.stringify({ k: "msg" }));
    } catch {
      // The message wasn't kept, and its sender will send it again.
      this.#wokenAt = Number.NEGATIVE_INFINITY;
    }
  }

  /** Also ends a connection that never says whose it is. */
  override look(): void {
    if (this.#looked && !this.#known) this.socket.terminate();
    else super.look();
    this.#looked = true;
  }

  #admit(digest: Uint8Array): void {
    try {
      const sleeper = this.relay.push.sleeperOf(digest);
      if (sleeper) {
        this.#known = { ...sleeper, digest };
        this.relay.push.add(sleeper, this);
      } else this.socket.close(unknownToken);
    } catch (error) {
      this.relay.failed("push", error);
      this.socket.close(1011);
    }
  }
}
