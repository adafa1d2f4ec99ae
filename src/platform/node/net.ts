/*
 * Opens TCP and TLS connections, looks up hosts and names the network interfaces. A dial first
 * swaps a host found in the table for its fixed address and port, then hands over to `connect`,
 * which settles once the connection is ready, fails, times out or is aborted. Sockets and pending
 * look-ups are held in sets while they last, so that `stop` can end them; after it, no new
 * connection is made.
 */
import type { LookupAddress } from "node:dns";
import { lookup } from "node:dns/promises";
import * as net from "node:net";
import { networkInterfaces } from "node:os";
import * as tls from "node:tls";
import type { DiallerTable } from "#build";
import type { Clock } from "../clock.ts";
import { type Dial, type Net, PlatformError, type Socket } from "../platform.ts";
import { platformError } from "./errors.ts";
import { inOwnNetwork, lookUpOutside, ownNetwork } from "./own-network.ts";

export class NodeNet implements Net {
  #open = new Set<net.Socket>();
  #lookUps = new Set<(why: PlatformError) => void>();
  #stopped = false;

  constructor(
    private readonly clock: Clock,
    private readonly table: DiallerTable,
  ) {}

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

  /**
   * With port 8443 in the table, a dial to port 443 of that host goes to 8443. Such a host is also
   * exempt from `outside`, since its address comes from the table and not from a look-up.
   */
  dial({ host, port, secure, outside = false, ...how }: Parameters<Dial>[0]): Promise<NodeSocket> {
    const known = this.#known(host);
    const to = {
      ...how,
      address: known?.address ?? host,
      port: known?.port ?? port,
      outside: outside && !known,
    };
    // The name stays the host that was asked for, so the certificate is judged by it and not by
    // the address.
    return this.connect(secure ? { ...to, serverName: host } : to);
  }

  connect({
    address,
    port,
    serverName,
    limit,
    outside,
    signal,
  }: Parameters<Net["connect"]>[0]): Promise<NodeSocket> {
    return new Promise((resolve, reject) => {
      if (this.#stopped) return reject(networkClosed());
      if (signal?.aborted) return reject(new PlatformError("aborted", "aborted"));
      // Node calls `lookup` for names alone, so an address given as such must be judged here.
      if (outside && net.isIP(address) && inOwnNetwork(address)) return reject(ownNetwork(address));
      const to = {
        host: address,
        port,
        // Node gives up an address after a quarter of a second when there is another; slow lines need longer.
        autoSelectFamilyAttemptTimeout: 2000,
        ...(outside && { lookup: lookUpOutside }),
      };
      const raw = serverName === undefined ? net.connect(to) : this.#secure(to, serverName);
      raw.setNoDelay();
      // Held from before it connects, so that `stop` can also end an attempt under way.
      this.#open.add(raw);
      const timer =
        limit !== undefined &&
        this.clock.after(limit, () => raw.destroy(new PlatformError("timeout", "connection timed out")));
      const abort = () => raw.destroy(new PlatformError("aborted", "aborted"));
      signal?.addEventListener("abort", abort);
      // Lets go of the time limit and the abort signal. Both cover the attempt alone, with TLS up
      // to the end of the handshake, and don't touch a socket already handed out.
      const settle = () => {
        if (timer) timer.stop();
        signal?.removeEventListener("abort", abort);
      };
      raw.once("error", (error) => reject(platformError(error, address)));
      // Stays for the socket's whole life, to take it out of the set. The rejection counts only if
      // the attempt was still open, as a promise settles once.
      raw.once("close", () => {
        settle();
        this.#open.delete(raw);
        reject(new PlatformError("reset", `connection reset: ${address}`));
      });
      raw.once(serverName === undefined ? "connect" : "secureConnect", () => {
        settle();
        resolve(new NodeSocket(raw));
      });
    });
  }

  async interfaces(): Promise<{ name: string; addresses: string[] }[]> {
    return Object.entries(networkInterfaces()).flatMap(([name, found = []]) => {
      const addresses = found.filter(({ internal }) => !internal).map(({ address }) => address);
      return addresses.length > 0 ? [{ name: phoneName(name), addresses }] : [];
    });
  }

  /**
   * The flag is never taken back: this network can't be opened again.
   */
  stop(): void {
    this.#stopped = true;
    for (const giveUp of this.#lookUps) giveUp(networkClosed());
    for (const raw of this.#open) raw.destroy(networkClosed());
  }

  /** A look-up can't be cancelled, so `stop` only rejects the wait for it. */
  async #ask(host: string): Promise<LookupAddress[]> {
    let giveUp = (_: PlatformError) => {};
    try {
      return await new Promise((resolve, reject) => {
        giveUp = reject;
        this.#lookUps.add(giveUp);
        lookup(host, { all: true, verbatim: true }).then(resolve, reject);
      });
    } finally {
      this.#lookUps.delete(giveUp);
    }
  }

  /** Own properties only: host names come from outside, and could be "constructor". */
  #known(host: string): DiallerTable[string] | undefined {
    return Object.hasOwn(this.table, host) ? this.table[host] : undefined;
  }

  #secure(to: net.TcpNetConnectOpts, serverName: string): tls.TLSSocket {
    const known = this.#known(serverName);
    return tls.connect({
      ...to,
      port: known?.port ?? to.port,
      ...(known?.ca && { ca: known.ca }),
      ...(!net.isIP(serverName) && { servername: serverName }),
      // Without this, a name that is an IP address, for which no `servername` is sent, would leave
      // Node to check the certificate against the address dialled.
      checkServerIdentity: (_, certificate) => tls.checkServerIdentity(serverName, certificate),
    });
  }
}

export function networkClosed(): PlatformError {
  return new PlatformError("gone", "the network is closed");
}

export class NodeSocket implements Socket {
  readonly remoteAddress: string;
  #pieces: AsyncIterator<Buffer> | undefined;

  constructor(readonly raw: net.Socket) {
    this.remoteAddress = raw.remoteAddress ?? "";
    // Reads and writes report errors themselves. Without a listener, an error of an idle socket would end the process.
    raw.on("error", () => {});
  }

  async read(): Promise<Uint8Array | undefined> {
    // Kept between calls: each read takes the next piece from the same iterator, and the end gives
    // undefined.
    this.#pieces ??= this.raw[Symbol.asyncIterator]();
    try {
      const { value, done } = await this.#pieces.next();
      return done ? undefined : new Uint8Array(value);
    } catch (error) {
      throw platformError(error, this.remoteAddress);
    }
  }

  write(data: Uint8Array): Promise<void> {
    return new Promise((resolve, reject) => {
      this.raw.write(data, (error) => (error ? reject(platformError(error, this.remoteAddress)) : resolve()));
    });
  }

  async close(): Promise<void> {
    this.raw.destroy();
  }
}

/** Maps a computer's interface names to those of phones, by which a connection is judged as metered or not. */
function phoneName(name: string): string {
  // "Wi-Fi 2" and "wlp3s0" become wlan0, "Ethernet 2" becomes eth0, and "en0" stays as it is.
  if (/wi-?fi|wireless|wlan|^wl/i.test(name)) return "wlan0";
  return /^ethernet/i.test(name) ? "eth0" : name;
}
