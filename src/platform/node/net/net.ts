import type { LookupAddress } from "node:dns";
import { once } from "node:events";
import * as net from "node:net";
import { networkInterfaces } from "node:os";
import { setImmediate as nextTurn } from "node:timers/promises";
import * as tls from "node:tls";
import type { DiallerTable } from "#build";
import type { Clock } from "../../clock.ts";
import {
  type Dial,
  type FileTransfer,
  type Listener,
  type Net,
  type OpenFile,
  PlatformError,
  type Socket,
} from "../../platform.ts";
import { isMetered } from "../desktop/link-cost.ts";
import type { Machine } from "../desktop/machine.ts";
import { platformError } from "../errors.ts";
import type { NodeFiles } from "../files/files.ts";
import { Names } from "./names.ts";
import { OwnAddresses } from "./own-addresses.ts";
import { inOwnNetwork, ownNetwork } from "./own-network.ts";

/** Files travel in pieces of this size. */
const pieceSize = 65_536;
/** Where the other computer has vanished, a connection on which nobody writes would stay open for ever. */
const lively = { keepAlive: true, keepAliveInitialDelay: 30_000 };

export class NodeNet implements Net {
  #open = new Set<net.Socket>();
  #listeners = new Set<NodeListener>();
  #lookUps = new Set<(why: PlatformError) => void>();
  #stopped = false;
  readonly #names: Names;
  readonly #addresses = new OwnAddresses(() => this.#changeNetwork());
  readonly #followers = new Set<() => void>();

  constructor(
    private readonly clock: Clock,
    private readonly table: DiallerTable,
    private readonly files: NodeFiles,
    private readonly machine: Machine,
    readonly ownRelay: Net["ownRelay"] = () =>
      Promise.reject(new PlatformError("not-available", "no relay here")),
  ) {
    this.#names = new Names(clock);
  }

  async lookUp(host: string): Promise<{ address: string; family: 4 | 6 }[]> {
    const known = this.#known(host);
    if (known) return [{ address: known.address, family: net.isIPv6(known.address) ? 6 : 4 }];
    try {
      const found = await this.#ask(host);
      return found.map(({ address, family }) => ({ address, family: family === 6 ? 6 : 4 }));
    } catch (error) {
      throw platformError(error, host);
    }
  }

  async dial({
    host,
    port,
    secure,
    outside = false,
    until,
    ...how
  }: Parameters<Dial>[0]): Promise<NodeSocket> {
    const known = this.#known(host);
    const to = {
      ...how,
      address: known?.address ?? host,
      port: known?.port ?? port,
      outside: outside && !known,
    };
    const socket = await this.connect({
      ...to,
      ...(secure && { serverName: host }),
      ...(until && { signal: until }),
    });
    if (until) socket.endWith(until);
    return socket;
  }

  connect({
    address,
    port,
    serverName,
    limit,
    outside = false,
    signal,
  }: Parameters<Net["connect"]>[0]): Promise<NodeSocket> {
    return new Promise((resolve, reject) => {
      if (this.#stopped) return reject(networkClosed());
      if (signal?.aborted) return reject(new PlatformError("aborted", "aborted"));
      if (outside && net.isIP(address) && inOwnNetwork(address)) return reject(ownNetwork(address));
      // People type ports, and servers name them. Node throws for one that can't be.
      if (!(port > 0 && port < 65_536)) return reject(new PlatformError("refused", `no such port: ${port}`));
      const to = {
        ...lively,
        host: address,
        port,
        // Node gives up an address after a quarter of a second when there is another; slow lines need longer.
        autoSelectFamilyAttemptTimeout: 2000,
        lookup: this.#names.lookupFor(outside),
      };
      const raw = serverName === undefined ? net.connect(to) : this.#secure(to, serverName);
      raw.setNoDelay();
      this.#open.add(raw);
      const giveUp = () => {
        // Some networks let only short packets through by IPv6: a connection opens, and the server's certificate never comes.
        if (raw.remoteAddress) this.#names.noteSilent(raw.remoteAddress);
        raw.destroy(new PlatformError("timeout", "connection timed out"));
      };
      const timer = limit !== undefined && this.clock.after(limit, giveUp);
      const abort = () => raw.destroy(new PlatformError("aborted", "aborted"));
      signal?.addEventListener("abort", abort);
      const settle = () => {
        if (timer) timer.stop();
        signal?.removeEventListener("abort", abort);
      };
      raw.once("error", (error) => {
        // What this side gives up says nothing of the name. It may have run out of time while that was being looked up.
        if (!(error instanceof PlatformError)) this.#names.doubt(serverName ?? address);
        reject(platformError(error, address));
      });
      raw.once("close", () => {
        settle();
        this.#open.delete(raw);
        reject(new PlatformError("reset", `connection reset: ${address}`));
      });
      raw.once(serverName === undefined ? "connect" : "secureConnect", () => {
        settle();
        resolve(new NodeSocket(raw, this));
      });
    });
  }

  listen(): Promise<NodeListener> {
    return new Promise((resolve, reject) => {
      if (this.#stopped) return reject(networkClosed());
      const server = net.createServer(lively);
      const listener = new NodeListener(server, (raw) => {
        raw.setNoDelay();
        this.#open.add(raw);
        raw.once("close", () => this.#open.delete(raw));
        return new NodeSocket(raw, this);
      });
      this.#listeners.add(listener);
      server.once("close", () => this.#listeners.delete(listener));
      // An error may also come later, when there is no room for another connection.
      server.on("error", (error) => reject(platformError(error)));
      server.listen(0, "0.0.0.0", () => resolve(listener));
    });
  }

  async interfaces(): Promise<{ name: string; addresses: string[] }[]> {
    return Object.entries(networkInterfaces()).flatMap(([name, found = []]) => {
      const addresses = found.filter(({ internal }) => !internal).map(({ address }) => address);
      return addresses.length > 0 ? [{ name: phoneName(name), addresses }] : [];
    });
  }

  isMetered(): Promise<boolean | undefined> {
    return isMetered(this.machine);
  }

  async follow(tell: () => void, end: AbortSignal): Promise<void> {
    this.#followers.add(tell);
    if (!end.aborted) await once(end, "abort");
    this.#followers.delete(tell);
  }

  stop(): void {
    this.#stopped = true;
    this.#addresses.stop();
    for (const giveUp of this.#lookUps) giveUp(networkClosed());
    for (const listener of this.#listeners) void listener.close();
    for (const raw of this.#open) raw.destroy(networkClosed());
  }

  /** Goes on with TLS on a connection that is open already. */
  async secured(plain: net.Socket, serverName: string, limit?: number): Promise<tls.TLSSocket> {
    const raw = this.#secure({ socket: plain }, serverName);
    this.#open.add(raw);
    raw.once("close", () => this.#open.delete(raw));
    const late = () => raw.destroy(new PlatformError("timeout", "the secure connection timed out"));
    const timer = limit === undefined ? undefined : this.clock.after(limit, late);
    try {
      await once(raw, "secureConnect");
      return raw;
    } catch (error) {
      raw.destroy();
      throw platformError(error, serverName);
    } finally {
      timer?.stop();
    }
  }

  /** Moves pieces for as long as they keep coming. */
  async move<Piece extends { readonly length: number }>(
    pieces: AsyncIterable<Piece>,
    take: (piece: Piece, at: number) => Promise<unknown>,
    { silence, onProgress }: FileTransfer,
    raw: net.Socket,
  ): Promise<number> {
    let moved = 0;
    let timer: { stop(): void } | undefined;
    const watch = () => {
      timer?.stop();
      const late = () => raw.destroy(new PlatformError("timeout", "the transfer timed out"));
      timer = silence === undefined ? undefined : this.clock.after(silence, late);
    };
    try {
      watch();
      for await (const piece of pieces) {
        await take(piece, moved);
        moved += piece.length;
        onProgress?.(moved);
        watch();
      }
      return moved;
    } finally {
      timer?.stop();
    }
  }

  /** A piece of a file at a time, so that none is held whole. */
  async *piecesOf(path: string, length = pieceSize): AsyncGenerator<Uint8Array> {
    const file = await this.files.open(path, "read");
    try {
      for (let at = 0; at < file.size; at += length)
        yield await file.read(at, Math.min(length, file.size - at));
    } finally {
      await file.close();
    }
  }

  /** The certificates that this build trusts for a host, besides the computer's own. */
  authorityOf(host: string): string | undefined {
    return this.#known(host)?.ca;
  }

  toFill(path: string): Promise<OpenFile> {
    return this.files.open(path, "write");
  }

  async #changeNetwork(): Promise<void> {
    this.#names.forget();
    // Node.js remembers what it is told, and a connection that is still being made has no address yet.
    const lost = [...this.#open].filter(
      (raw) => !raw.connecting && raw.localAddress && this.#addresses.hasLost(raw.localAddress),
    );
    const closed = lost.map((raw) => new Promise((resolve) => raw.once("close", resolve)));
    for (const raw of lost) raw.destroy(new PlatformError("reset", "the network has changed"));
    // Those who had these connections are told first that they have ended, and can then make new ones at once.
    await Promise.all(closed);
    await nextTurn();
    for (const tell of this.#followers) tell();
  }

  /** A look-up can't be cancelled, so `stop` only rejects the wait for it. */
  async #ask(host: string): Promise<LookupAddress[]> {
    const { promise: stopped, reject: giveUp } = Promise.withResolvers<never>();
    this.#lookUps.add(giveUp);
    try {
      return await Promise.race([this.#names.find(host), stopped]);
    } finally {
      this.#lookUps.delete(giveUp);
    }
  }

  /** Own properties only: host names come from outside, and could be "constructor". */
  #known(host: string): DiallerTable[string] | undefined {
    return Object.hasOwn(this.table, host) ? this.table[host] : undefined;
  }

  #secure(to: net.TcpNetConnectOpts | { socket: net.Socket }, serverName: string): tls.TLSSocket {
    const known = this.#known(serverName);
    return tls.connect({
      ...to,
      ...("port" in to && known?.port && { port: known.port }),
      ...(known?.ca && { ca: known.ca }),
      ...(!net.isIP(serverName) && { servername: serverName }),
      checkServerIdentity: (_, certificate) => tls.checkServerIdentity(serverName, certificate),
    });
  }
}

export function networkClosed(): PlatformError {
  return new PlatformError("gone", "the network is closed");
}

/** Connections that nobody has accepted yet. Further ones are turned away. */
const mostPending = 32;

export class NodeListener implements Listener {
  readonly #pending: NodeSocket[] = [];
  #waiting: { resolve: (socket: NodeSocket) => void; reject: (error: PlatformError) => void }[] = [];
  #closed = false;

  constructor(
    private readonly server: net.Server,
    opened: (raw: net.Socket) => NodeSocket,
  ) {
    server.on("connection", (raw) => {
      if (this.#closed || this.#pending.length >= mostPending) {
        raw.destroy();
        return;
      }
      const socket = opened(raw);
      const next = this.#waiting.shift();
      if (next) next.resolve(socket);
      else this.#pending.push(socket);
    });
  }

  get port(): number {
    const address = this.server.address();
    return typeof address === "object" ? (address?.port ?? 0) : 0;
  }

  accept(): Promise<NodeSocket> {
    const socket = this.#pending.shift();
    if (socket) return Promise.resolve(socket);
    return new Promise((resolve, reject) => {
      if (this.#closed) reject(networkClosed());
      else this.#waiting.push({ resolve, reject });
    });
  }

  async close(): Promise<void> {
    this.#closed = true;
    this.server.close();
    for (const { reject } of this.#waiting.splice(0)) reject(networkClosed());
    for (const { raw } of this.#pending.splice(0)) raw.destroy();
  }
}

export class NodeSocket implements Socket {
  readonly remoteAddress: string;
  #raw: net.Socket;

  constructor(
    raw: net.Socket,
    private readonly net: NodeNet,
  ) {
    this.#raw = raw;
    this.remoteAddress = raw.remoteAddress ?? "";
    this.#heed();
  }

  get raw(): net.Socket {
    return this.#raw;
  }

  /** Reads the next bytes, not by the stream's own iterator, which would end the connection when it is left for TLS. */
  async read(): Promise<Uint8Array | undefined> {
    for (;;) {
      const piece: Buffer | null = this.#raw.read();
      if (piece) return new Uint8Array(piece);
      if (this.#raw.errored) throw platformError(this.#raw.errored, this.remoteAddress);
      if (this.#raw.readableEnded) return undefined;
      if (this.#raw.destroyed) throw this.#reset();
      await this.#change();
    }
  }

  write(data: Uint8Array): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#raw.write(data, (error) =>
        error ? reject(platformError(error, this.remoteAddress)) : resolve(),
      );
    });
  }

  async secure(serverName: string, { handshake }: { handshake?: number } = {}): Promise<void> {
    // Somebody in between could have put them there, and they would count as said by the server.
    if (this.#raw.readableLength > 0) {
      this.#raw.destroy();
      throw new PlatformError("tls", "something came before the connection was secure");
    }
    this.#raw = await this.net.secured(this.#raw, serverName, handshake);
    this.#heed();
  }

  async sendFile(path: string, how: FileTransfer = {}): Promise<void> {
    await this.net.move(this.net.piecesOf(path), (piece) => this.write(piece), how, this.#raw);
    // What is still on its way would be lost if the connection were closed now. Some servers close it without a word.
    this.#raw.end();
    await this.net
      .move(this.#rest(), async () => {}, { ...how, onProgress: () => {} }, this.#raw)
      .catch((error) => {
        if (error.code !== "reset") throw error;
      });
  }

  async saveTo(path: string, how: FileTransfer = {}): Promise<number> {
    const file = await this.net.toFill(path);
    try {
      const length = await this.net.move(this.#rest(), (piece, at) => file.write(at, piece), how, this.#raw);
      await file.flush();
      return length;
    } finally {
      await file.close();
    }
  }

  async close(): Promise<void> {
    this.#raw.destroy();
  }

  /** Ends the connection with the signal, also when TLS has begun on it meanwhile. */
  endWith(signal: AbortSignal): void {
    const end = () => void this.#raw.destroy(new PlatformError("aborted", "aborted"));
    if (signal.aborted) end();
    else signal.addEventListener("abort", end, { once: true });
    this.#raw.once("close", () => signal.removeEventListener("abort", end));
  }

  async *#rest(): AsyncGenerator<Uint8Array> {
    for (;;) {
      const piece = await this.read();
      if (!piece) return;
      yield piece;
    }
  }

  #change(): Promise<void> {
    const raw = this.#raw;
    const changes = ["readable", "end", "error", "close"] as const;
    return new Promise((resolve) => {
      const settle = () => {
        for (const change of changes) raw.off(change, settle);
        resolve();
      };
      for (const change of changes) raw.on(change, settle);
    });
  }

  #reset(): PlatformError {
    return new PlatformError("reset", `connection reset: ${this.remoteAddress}`);
  }

  /** Reads and writes report errors themselves. Without a listener, an error of an idle socket would end the process. */
  #heed(): void {
    this.#raw.on("error", () => {});
  }
}

/** Maps a computer's interface names to those of phones, by which a connection is judged as metered or not. */
function phoneName(name: string): string {
  if (/wi-?fi|wireless|wlan|^wl/i.test(name)) return "wlan0";
  return /^ethernet/i.test(name) ? "eth0" : name;
}
