import type { WebSocket } from "ws";

/** After so many checks in a row without anything received, the connection counts as dead. */
const silentLooks = 3;

/** A WebSocket that the relay ends when nobody is there any more. */
export abstract class WatchedSocket {
  #silent = 0;

  constructor(protected readonly socket: WebSocket) {
    const heard = () => {
      this.#silent = 0;
    };
    socket.on("message", heard).on("pong", heard);
    socket.on("error", () => socket.terminate());
  }

  get open(): boolean {
    return this.socket.readyState === this.socket.OPEN;
  }

  close(): void {
    this.socket.close(1000);
  }

  /** Sends a ping, and closes a connection that has been silent for too long. */
  look(): void {
    if (this.#silent++ < silentLooks) this.socket.ping();
    else this.socket.terminate();
  }
}
