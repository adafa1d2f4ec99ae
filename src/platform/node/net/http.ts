import { once } from "node:events";
import * as http from "node:http";
import * as https from "node:https";
import type { Socket } from "node:net";
import type { Duplex } from "node:stream";
import { WebSocket } from "ws";
import { minute } from "#core/durations.ts";
import type { Clock, Timer } from "../../clock.ts";
import {
  type BodyWatch,
  type Dial,
  type Http,
  type HttpAnswer,
  type HttpClient,
  type HttpRequest,
  type OpenSocket,
  PlatformError,
  type WebSocketRequest,
} from "../../platform.ts";
import { platformError } from "../errors.ts";
import type { NodeFiles } from "../files/files.ts";
import { type NodeNet, NodeSocket, networkClosed } from "./net.ts";

/** Uploads are written in pieces of this size. Progress is reported for each, and on a slow line a larger one would look like none. */
const pieceSize = 65_536;
/** Of a file, at once. To ask for each piece would take longer than to send it. */
const readSize = 1 << 20;
/** A WebSocket is paused while its reader has so many messages to handle. A window reads more slowly than they come. */
const mostUnread = 8;
/** A WebSocket has so many milliseconds to answer a ping. */
const pongLimit = 8000;
/** Of what comes over a WebSocket, so much is told at a time. Even a very slow line carries it in a few seconds. */
const partSize = 8192;

interface HttpParts {
  clock: Clock;
  files: NodeFiles;
  net: NodeNet;
}

export class NodeHttp implements Http, HttpClient {
  #agents: { "http:": http.Agent; "https:": https.Agent };
  #clients = new Set<NodeHttp>();
  #sockets = new Set<WebSocket>();
  #exchanges = new Set<(why: PlatformError) => void>();
  /** Failures of requests that reused a keep-alive connection just when the server closed it. */
  #late = new WeakSet<PlatformError>();
  #closed = false;

  constructor(
    private readonly parts: HttpParts,
    dial: Dial = (to) => parts.net.dial(to),
  ) {
    // With a time-out of its own, Node heeds how long the server keeps an idle connection.
    const kept = { keepAlive: true, timeout: minute };
    this.#agents = {
      "http:": Object.assign(new http.Agent(kept), { createConnection: connector(dial, false) }),
      "https:": Object.assign(new https.Agent(kept), { createConnection: connector(dial, true) }),
    };
  }

  async client({ dial }: { dial?: Dial }): Promise<HttpClient> {
    const client = new NodeHttp(this.parts, dial);
    this.#clients.add(client);
    return {
      send: (request) => client.send(request),
      webSocket: (request) => client.webSocket(request),
      close: () => {
        this.#clients.delete(client);
        return client.close();
      },
    };
  }

  async close(): Promise<void> {
    this.#closed = true;
    for (const stop of this.#exchanges) stop(networkClosed());
    for (const agent of Object.values(this.#agents)) agent.destroy();
    for (const socket of this.#sockets) socket.terminate();
    for (const client of this.#clients) await client.close();
  }

  async send(request: HttpRequest): Promise<NodeAnswer> {
    let lost: unknown;
    for (;;) {
      try {
        return await this.#exchange(request);
      } catch (error) {
        // The server may have done what the lost one asked for. That the next one found no line says nothing about it.
        lost ??= error;
        // The server had closed an idle connection. Try again, unless the request isn't safe to repeat.
        if (!this.#late.has(error as PlatformError) || request.method === "POST") throw lost;
      }
    }
  }

  async #exchange(request: HttpRequest): Promise<NodeAnswer> {
    const url = httpUrl(request.url);
    const { clock, files } = this.parts;
    const { connect, sending, answer, silence } = request.limits ?? {};
    const { signal } = request;
    const body = await bodyOf(request, files);
    if (this.#closed) throw networkClosed();
    return new Promise((resolve, reject) => {
      const exchange = (url.protocol === "https:" ? https : http).request(url, {
        method: request.method,
        headers: { ...(body && { "content-length": body.size }), ...request.headers },
        agent: this.#agents[url.protocol],
      });
      let response: http.IncomingMessage | undefined;
      const fail = (why: PlatformError) => {
        if (why.code === "reset" && exchange.reusedSocket && !response) this.#late.add(why);
        reject(why);
      };
      // Fails the request by hand: one that has no socket yet emits no error, and a reader of the body must learn the
      // reason.
      const stop = (why: PlatformError) => {
        if (exchange.reusedSocket && !response) this.#endIdle();
        fail(why);
        (response ?? exchange).destroy(why);
        end();
      };
      const watch = new Watch(clock, stop);
      const leaving = new Watch(clock, stop);
      const abort = () => stop(new PlatformError("aborted", "aborted"));
      const end = () => {
        watch.allow(undefined);
        leaving.allow(undefined);
        signal?.removeEventListener("abort", abort);
        this.#exchanges.delete(stop);
      };
      this.#exchanges.add(stop);
      signal?.addEventListener("abort", abort);
      watch.allow(connect, "connection timed out");
      exchange.once("socket", () => watch.allow(undefined));
      const sent = (bytes: number) => {
        leaving.allow(sending, "the upload stopped");
        request.onSent?.(bytes);
      };
      exchange.once("finish", () => {
        leaving.allow(undefined);
        if (!response) watch.allow(answer, "the answer timed out");
      });
      exchange.once("response", (given) => {
        response = given;
        leaving.allow(undefined);
        // A server that answers before the upload is complete won't read the rest of it.
        given.once("end", () => exchange.writableFinished || exchange.destroy());
        watch.allow(undefined);
        resolve(new NodeAnswer(given, files, watch, silence));
      });
      exchange.once("upgrade", () => stop(new PlatformError("failed", "an answer that nobody asked for")));
      exchange.on("error", (error) => fail(platformError(error, url.host)));
      exchange.once("close", end);
      if (signal?.aborted) abort();
      else if (body) sendBody(exchange, body.pieces, sent).catch((error) => stop(platformError(error)));
      else exchange.end();
    });
  }

  /**
   * Closes all idle keep-alive connections. After a change of network they are all dead without notice, so the first
   * that fails stands for the others; else each would cost a failed request.
   */
  #endIdle(): void {
    for (const { freeSockets } of Object.values(this.#agents))
      for (const socket of Object.values(freeSockets).flat()) socket?.destroy();
  }

  async webSocket(request: WebSocketRequest): Promise<OpenSocket> {
    if (this.#closed) throw networkClosed();
    const { host, protocol } = httpUrl(request.url.replace(/^ws/, "http"));
    // A new socket mostly takes the place of one that has died, and then the connections that were kept are dead too.
    this.#endIdle();
    const socket = new WebSocket(request.url, {
      agent: this.#agents[protocol],
      perMessageDeflate: false,
      ...(request.headers && { headers: request.headers }),
    });
    this.#sockets.add(socket);
    const { onPart } = request;
    // Not before it is open: what came with the handshake would be lost to whoever reads messages.
    if (onPart)
      socket.once("upgrade", ({ socket: raw }) => socket.once("open", () => tellOfParts(raw, onPart)));
    const closed = new Promise<{ code: number; reason: string }>((resolve) => {
      socket.once("close", (code, reason) => {
        this.#sockets.delete(socket);
        resolve({ code, reason: reason.toString() });
      });
    });
    await this.#opened(socket, host, request);
    if (request.limits?.silence !== undefined) this.#probe(socket, request.limits.silence);
    let unread = 0;
    // Async, so that an error in the handler isn't taken for an error of the connection.
    socket.on("message", async (data: Buffer, binary) => {
      if (++unread === mostUnread) socket.pause();
      const taken = request.onMessage(binary ? new Uint8Array(data) : data.toString());
      await Promise.resolve(taken).catch(() => {});
      if (unread-- === mostUnread) socket.resume();
    });
    // Resume only after the caller has got the socket, so that no message comes before it.
    setImmediate(() => socket.resume());
    return {
      send: (data) =>
        new Promise((resolve, reject) => {
          socket.send(data, (error) => (error ? reject(platformError(error, host)) : resolve()));
        }),
      close: async (code, reason) => socket.close(code, reason),
      closed: () => closed,
    };
  }

  /** Any WebSocket answers a ping by itself. */
  #probe(socket: WebSocket, silence: number): void {
    const { clock, net } = this.parts;
    let late: Timer | undefined;
    const ask = () => {
      late ??= clock.after(pongLimit, () => {
        this.#endIdle();
        socket.terminate();
      });
      socket.ping();
    };
    const hear = () => {
      late?.stop();
      late = undefined;
    };
    socket.on("pong", hear);
    const probes = clock.every(silence, ask);
    const over = new AbortController();
    void net.follow(ask, over.signal);
    socket.once("close", () => {
      probes.stop();
      over.abort();
      hear();
    });
  }

  #opened(socket: WebSocket, host: string, { limits, signal }: WebSocketRequest): Promise<void> {
    return new Promise((resolve, reject) => {
      const fail = (error: unknown) => {
        settle();
        reject(platformError(error, host));
        socket.terminate();
      };
      const abort = () => fail(new PlatformError("aborted", "aborted"));
      const watch = new Watch(this.parts.clock, (why) => {
        this.#endIdle();
        fail(why);
      });
      const settle = () => {
        watch.allow(undefined);
        signal?.removeEventListener("abort", abort);
      };
      socket.on("error", fail);
      socket.once("unexpected-response", (_, { statusCode = 0 }) => {
        fail(
          new PlatformError("refused", `not upgraded to websocket, status code: ${statusCode}`, statusCode),
        );
      });
      socket.once("open", () => {
        socket.pause();
        settle();
        resolve();
      });
      watch.allow(limits?.connect, "connection timed out");
      signal?.addEventListener("abort", abort, { once: true });
      if (signal?.aborted) abort();
    });
  }
}

function tellOfParts(raw: Socket, tell: () => void): void {
  let untold = 0;
  raw.on("data", ({ length }: Buffer) => {
    untold += length;
    if (untold < partSize) return;
    untold = 0;
    tell();
  });
}

/** Opens a connection for Node's client with the caller's dialler. */
function connector(dial: Dial, secure: boolean) {
  return (
    { host, port }: { host: string; port: number },
    done: (error: Error | null, socket?: Duplex) => void,
  ) => {
    dial({ host, port: Number(port), secure }).then(
      (socket) => {
        const raw = socket instanceof NodeSocket && !socket.raw.destroyed && socket.raw;
        if (raw) {
          if (secure) allowTickets(raw);
          done(null, raw);
        } else done(new PlatformError("reset", "connection reset before it was used"));
      },
      (error: Error) => done(error),
    );
  };
}

/**
 * Node.js hangs up where a new connection has something to read before the request has left. With TLS that may be the
 * server's session tickets, which follow the handshake.
 */
function allowTickets(raw: Socket): void {
  const { _handle: handle } = raw as unknown as { _handle: { hasPendingRead?: () => boolean } };
  handle.hasPendingRead = () => false;
  // By then it has looked. Before the connection is used again, it may hang up with good reason.
  setImmediate(() => delete handle.hasPendingRead);
}

class NodeAnswer implements HttpAnswer {
  readonly status: number;
  readonly headers: Record<string, string>;

  constructor(
    private readonly response: http.IncomingMessage,
    private readonly files: NodeFiles,
    private readonly watch: Watch,
    private readonly silence: number | undefined,
  ) {
    this.status = response.statusCode ?? 0;
    this.headers = Object.fromEntries(
      Object.entries(response.headers).map(([name, value = ""]) => [name, String(value)]),
    );
  }

  async bytes(how: BodyWatch = {}): Promise<Uint8Array> {
    const pieces: Uint8Array[] = [];
    await this.#watched(how, (piece) => void pieces.push(piece));
    return new Uint8Array(Buffer.concat(pieces));
  }

  async save(path: string, { at = 0, ...how }: BodyWatch & { at?: number } = {}): Promise<number> {
    const file = await this.files.open(path, at ? "change" : "write");
    try {
      const length = await this.#watched(how, (piece, from) => file.write(at + from, piece));
      await file.flush();
      return length;
    } catch (error) {
      if ((error as PlatformError).code === "too-long") await file.cut(at);
      throw error;
    } finally {
      await file.close();
    }
  }

  async pieces(take: (piece: Uint8Array) => void | Promise<void>): Promise<void> {
    const wait = () => this.watch.allow(this.silence, "the transfer timed out");
    try {
      wait();
      for await (const piece of this.response) {
        this.watch.allow(undefined);
        await take(new Uint8Array(piece));
        wait();
      }
    } catch (error) {
      throw platformError(error);
    } finally {
      this.watch.allow(undefined);
      this.response.destroy();
    }
  }

  async close(): Promise<void> {
    this.response.destroy();
  }

  async #watched(
    { most = Number.POSITIVE_INFINITY, onReceived }: BodyWatch,
    take: (piece: Uint8Array, from: number) => void | Promise<void>,
  ): Promise<number> {
    let received = 0;
    const fits = (length: number) => {
      if (length > most) throw new PlatformError("too-long", `the answer is longer than ${most} bytes`);
    };
    await this.pieces(async (piece) => {
      fits(Number(this.headers["content-length"] ?? 0));
      fits(received + piece.length);
      await take(piece, received);
      received += piece.length;
      onReceived?.(received);
    });
    return received;
  }
}

/** One time limit at a time. It uses our clock, so that tests can move it. */
class Watch {
  #timer: { stop(): void } | undefined;

  constructor(
    private readonly clock: Clock,
    private readonly late: (why: PlatformError) => void,
  ) {}

  allow(ms: number | undefined, why = ""): void {
    this.#timer?.stop();
    this.#timer =
      ms === undefined ? undefined : this.clock.after(ms, () => this.late(new PlatformError("timeout", why)));
  }
}

async function bodyOf({ body, file }: HttpRequest, files: NodeFiles) {
  if (file) {
    const from = file.from ?? 0;
    const found = await files.stat(file.path);
    if (!found) throw new PlatformError("missing", `no such file: ${file.path}`);
    const size = Math.min(file.length ?? Number.POSITIVE_INFINITY, found.size - from);
    const pieces = async function* () {
      const opened = await files.open(file.path, "read");
      try {
        for (let at = 0; at < size; at += readSize)
          yield* piecesOf(await opened.read(from + at, Math.min(readSize, size - at)));
      } finally {
        await opened.close();
      }
    };
    return { size, pieces: pieces() };
  }
  if (!body) return undefined;
  return { size: body.length, pieces: piecesOf(body) };
}

function* piecesOf(bytes: Uint8Array): Generator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += pieceSize) yield bytes.subarray(at, at + pieceSize);
}

/** The next piece goes out when the connection has taken the last one. */
async function sendBody(
  exchange: http.ClientRequest,
  pieces: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  onSent: HttpRequest["onSent"],
): Promise<void> {
  const closed = once(exchange, "close").then(() => {
    throw new PlatformError("reset", "connection reset");
  });
  closed.catch(() => {});
  let sent = 0;
  for await (const piece of pieces) {
    const taken = new Promise<void>((resolve, reject) => {
      exchange.write(piece, (error) => (error ? reject(error) : resolve()));
    });
    await Promise.race([taken, closed]);
    sent += piece.length;
    onSent?.(sent);
  }
  exchange.end();
}

function httpUrl(text: string): URL & { protocol: "http:" | "https:" } {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  if (url?.protocol !== "http:" && url?.protocol !== "https:") {
    throw new PlatformError("failed", "not an address of the web");
  }
  return url as URL & { protocol: "http:" | "https:" };
}
