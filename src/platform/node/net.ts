import { lookup } from "node:dns/promises";
import * as net from "node:net";
import { networkInterfaces } from "node:os";
import * as tls from "node:tls";
import type { DiallerTable } from "../../build.ts";
import type { Clock } from "../clock.ts";
import { type Net, PlatformError, type Socket } from "../platform.ts";
import { platformError } from "./errors.ts";

export class NodeNet implements Net {
  #open = new Set<net.Socket>();

  constructor(
    private readonly clock: Clock,
    private readonly table: DiallerTable,
  ) {}

  async lookUp(host: string): Promise<{ address: string; family: 4 | 6 }[]> {
    const known = this.table[host];
    if (known) return [{ address: known.address, family: net.isIPv6(known.address) ? 6 : 4 }];
    try {
      const found = await lookup(host, { all: true, verbatim: true });
      return found.map(({ address, family }) => ({ address, family: family === 6 ? 6 : 4 }));
    } catch (error) {
      throw platformError(error, host);
    }
  }

  /** Opens a connection to a host by its name, as the table says. */
  dial(to: { host: string; port: number; secure: boolean }, signal?: AbortSignal): Promise<NodeSocket> {
    const { address, port } = this.table[to.host] ?? { address: to.host, port: to.port };
    return this.connect({
      address,
      port,
      ...(to.secure && { serverName: to.host }),
      ...(signal && { signal }),
    });
  }

  connect(to: Parameters<Net["connect"]>[0]): Promise<NodeSocket> {
    const { address, port, serverName, limit, signal } = to;
    return new Promise((resolve, reject) => {
      if (signal?.aborted) return reject(new PlatformError("aborted", "aborted"));
      const named = serverName !== undefined && !net.isIP(serverName) ? { servername: serverName } : {};
      const raw =
        serverName === undefined
          ? net.connect({ host: address, port, noDelay: true })
          : tls.connect({
              host: address,
              port,
              ...named,
              checkServerIdentity: (_, found) => tls.checkServerIdentity(serverName, found),
            });
      const give = (error: Error) => raw.destroy(error);
      const timer =
        limit === undefined
          ? undefined
          : this.clock.after(limit, () => give(new PlatformError("timeout", "connection timed out")));
      const abort = () => give(new PlatformError("aborted", "aborted"));
      signal?.addEventListener("abort", abort, { once: true });
      const settle = () => {
        timer?.stop();
        signal?.removeEventListener("abort", abort);
      };
      this.#open.add(raw);
      raw.once("close", () => this.#open.delete(raw));
      raw.once("error", (error) => {
        settle();
        reject(platformError(error, address));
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

  stop(): void {
    for (const raw of this.#open) raw.destroy();
  }
}

export class NodeSocket implements Socket {
  readonly remoteAddress: string;
  #pieces: AsyncIterator<Buffer> | undefined;

  constructor(readonly raw: net.Socket) {
    this.remoteAddress = raw.remoteAddress ?? "";
    // Whoever reads or writes is told; an idle connection may break without anybody to tell.
    raw.on("error", () => {});
  }

  async read(): Promise<Uint8Array | undefined> {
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

/** Windows and macOS name their interfaces otherwise; by these names a link is judged as metered or not. */
function phoneName(name: string): string {
  if (/wi-?fi|wireless|wlan/i.test(name)) return "wlan0";
  return /^ethernet/i.test(name) ? "eth0" : name;
}
