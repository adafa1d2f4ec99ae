import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { type WebSocket, WebSocketServer } from "ws";
import { isOver } from "#platform/over.ts";
import { WakeLine } from "../../devices/wake-line.ts";
import { QueueSocket } from "../../queues/queue-socket.ts";
import { SealedLane } from "../../queues/sealed-lane.ts";
import type { Relay } from "../../relay.ts";
import type { Connection } from "../shares/shares.ts";
import { FrameSocket } from "./frames.ts";
import { addressOf, urlOf } from "./http.ts";
import type { WatchedSocket } from "./watched-socket.ts";

const largestFrame = 32 * 1024 * 1024;
/** Anybody may open a wake line, and has nothing to say on it but a token. */
const largestWakeFrame = 1024;
/** Velmura sends each frame in one piece, and what is in between may cut it. Each piece takes far more memory than its bytes. */
const mostPieces = 64;
const wakePath = "/push/websocket";
const callPath = "/rtc";
const lookEvery = 30_000;
/** How long the closing handshake may take. */
const farewellMs = 300;

type Speaker = (socket: WebSocket, connection: Connection) => WatchedSocket;

/** Lets WebSockets in, and notices when nobody is there any more. */
export class Sockets {
  #server = serverFor(largestFrame);
  #wakeServer = serverFor(largestWakeFrame);
  #open = new Map<WebSocket, WatchedSocket>();
  #looks;

  constructor(private readonly relay: Relay) {
    this.#looks = relay.clock.every(lookEvery, () => {
      for (const socket of this.#open.values()) socket.look();
    });
  }

  open(request: IncomingMessage, raw: Duplex, head: Buffer): void {
    // The client may be gone before the refusal reaches it, and an unhandled socket error would end the process.
    raw.on("error", () => {});
    const connection = this.relay.shares.connection(request.socket, addressOf(request));
    connection
      .turn(async () => this.#welcome(request, raw, head, connection))
      .catch((error) => {
        if (!isOver(error)) this.relay.failed("socket", error);
        raw.destroy();
      });
  }

  #welcome(request: IncomingMessage, raw: Duplex, head: Buffer, connection: Connection): void {
    const url = urlOf(request);
    if (url.pathname === callPath && this.relay.callServer.pass(request, raw, head)) return;
    const speak = this.#answerTo(url, "x-forwarded-for" in request.headers);
    if (typeof speak === "number") {
      raw.end(`HTTP/1.1 ${speak} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
      return;
    }
    this.#serverFor(url.pathname).handleUpgrade(request, raw, head, (socket) => {
      connection.speaksInFrames(socket);
      socket.once("close", () => this.#open.delete(socket));
      try {
        this.#open.set(socket, speak(socket, connection));
      } catch (error) {
        this.relay.failed("socket", error);
        socket.close(1011);
      }
    });
  }

  drain(reconnectIn: number): void {
    for (const socket of this.#open.values()) {
      if (socket instanceof FrameSocket) socket.send("drain", { reconnect_in_ms: reconnectIn });
      socket.close();
    }
  }

  async stop(): Promise<void> {
    this.#looks.stop();
    const closed = [...this.#open.keys()].map(
      (socket) => new Promise((resolve) => socket.once("close", resolve)),
    );
    this.drain(1000);
    await Promise.race([Promise.all(closed), sleep(farewellMs)]);
    for (const socket of this.#open.keys()) socket.terminate();
    await Promise.all(closed);
  }

  #serverFor(pathname: string): WebSocketServer {
    return pathname === wakePath ? this.#wakeServer : this.#server;
  }

  /**
   * Gives who answers a new socket, or with which status it is refused. Nobody else would catch what fails here, such as on a damaged page
   * of the store, and it would end the relay.
   */
  #answerTo(url: URL, isOutside: boolean): Speaker | number {
    try {
      return this.#admit(url, isOutside);
    } catch (error) {
      this.relay.failed("socket", error);
      return 500;
    }
  }

  /** What speaks on the new connection, or the status that refuses it. */
  #admit({ pathname, searchParams }: URL, isOutside: boolean): Speaker | number {
    const { relay } = this;
    const staged = relay.test?.staged(pathname);
    if (staged) return staged.status;
    if (pathname === "/sealed/websocket")
      return (socket, connection) => new SealedLane(relay, socket, connection);
    if (pathname === wakePath) return (socket, connection) => new WakeLine(relay, socket, connection);
    if (pathname !== "/socket/websocket") return 404;
    const caller = relay.tokens.find(searchParams.get("token") ?? "");
    if (!caller) return 401;
    return (socket, connection) => new QueueSocket(relay, socket, connection, caller, isOutside);
  }
}

function serverFor(maxPayload: number): WebSocketServer {
  return new WebSocketServer({
    noServer: true,
    maxFragments: mostPieces,
    maxPayload,
    perMessageDeflate: false,
  });
}
