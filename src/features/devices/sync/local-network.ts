import { minute } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Clock } from "#platform/clock.ts";
import type { Listener, Net, Socket } from "#platform/platform.ts";
import { SealedTransport, syncKeys } from "./sealed-transport.ts";
import { SocketFrames } from "./socket-frames.ts";
import { SyncFailure, type SyncTransport } from "./transport.ts";

const prefix = "velmura-sync:1:";
const label = "velmura-lan-sync-v1";
const codeLength = 16;
/** How long a code is shown, and how long one address may take to answer. */
const acceptMs = 5 * minute;
const connectMs = 6000;
/** Strangers in the same network can connect too, and say nothing: the oldest has to go then. */
const mostAtOnce = 16;

/** Where a device waits for another one of the same account, and the code that lets it in once. */
export class LanSyncOffer {
  constructor(
    readonly hosts: readonly string[],
    readonly port: number,
    readonly code: Uint8Array,
  ) {}

  encode(): string {
    return `${prefix}${this.hosts.join()}:${this.port}:${b64u(this.code)}`;
  }

  /** Nothing for a text that is no such code. */
  static parse(text: string): LanSyncOffer | undefined {
    if (!text.startsWith(prefix)) return undefined;
    const parts = text.slice(prefix.length).split(":");
    const [hosts = "", port = "", letters = ""] = parts;
    const found = hosts.split(",").filter(isIPv4);
    const code = orNone(() => unb64u(letters));
    if (parts.length !== 3 || found.length === 0 || code?.length !== codeLength) return undefined;
    if (!/^\d{1,5}$/.test(port) || Number(port) < 1 || Number(port) > 65_535) return undefined;
    return new LanSyncOffer(found, Number(port), code);
  }
}

function isIPv4(text: string): boolean {
  const parts = text.split(".");
  return parts.length === 4 && parts.every((part) => /^(0|[1-9]\d{0,2})$/.test(part) && Number(part) < 256);
}

export function isPrivateIPv4(text: string): boolean {
  if (!isIPv4(text)) return false;
  const [first = 0, second = 0] = text.split(".").map(Number);
  return first === 10 || (first === 172 && second >= 16 && second <= 31) || (first === 192 && second === 168);
}

/** The addresses under which this computer is reached from its own network. */
async function lanAddresses(net: Net): Promise<string[]> {
  const found = await net.interfaces().catch(() => []);
  return found.flatMap(({ addresses }) => addresses).filter(isPrivateIPv4);
}

/** Waits for another device of the account. Its port is open until one has come, or until it is closed. */
export class LanSyncServer {
  #ended = false;
  readonly #shaking = new Set<Socket>();

  private constructor(
    readonly offer: LanSyncOffer,
    private readonly listener: Listener,
    private readonly secret: Uint8Array,
    private readonly clock: Clock,
  ) {}

  /** Nothing where there is no local network. */
  static async start(net: Net, secret: Uint8Array, clock: Clock): Promise<LanSyncServer | undefined> {
    const hosts = await lanAddresses(net);
    if (hosts.length === 0) return undefined;
    const listener = await net.listen();
    const offer = new LanSyncOffer(hosts, listener.port, randomBytes(codeLength));
    return new LanSyncServer(offer, listener, secret, clock);
  }

  /** The first that proves to be of this account and to know the code. Fails with "timeout" when none comes. */
  async accept(): Promise<SyncTransport> {
    try {
      return await this.clock.within(
        acceptMs,
        () => new Promise((resolve, reject) => this.#take(resolve).catch(reject)),
      );
    } finally {
      await this.close();
    }
  }

  async close(): Promise<void> {
    this.#ended = true;
    await this.listener.close().catch(() => {});
  }

  async #take(choose: (transport: SyncTransport) => void): Promise<void> {
    while (!this.#ended) {
      const socket = await this.listener.accept();
      if (this.#ended) return void socket.close().catch(() => {});
      const [oldest] = this.#shaking;
      if (oldest && this.#shaking.size >= mostAtOnce) {
        this.#shaking.delete(oldest);
        void oldest.close().catch(() => {});
      }
      void this.#tryOut(socket, choose);
    }
  }

  async #tryOut(socket: Socket, choose: (transport: SyncTransport) => void): Promise<void> {
    this.#shaking.add(socket);
    const transport = await shakeHands(socket, this.offer, this.secret, true, this.clock).catch(() => {});
    this.#shaking.delete(socket);
    if (!transport) return;
    if (this.#ended) return transport.close();
    this.#ended = true;
    choose(transport);
  }
}

/** Tries the addresses of a code one after the other. */
export async function lanConnect(
  net: Net,
  offer: LanSyncOffer,
  secret: Uint8Array,
  clock: Clock,
): Promise<SyncTransport> {
  let failure: unknown;
  for (const address of offer.hosts)
    try {
      const socket = await net.connect({ address, port: offer.port, limit: connectMs });
      return await shakeHands(socket, offer, secret, false, clock);
    } catch (error) {
      failure = error;
    }
  if (failure instanceof SyncFailure) throw failure;
  throw new SyncFailure("could not reach the other device on this network");
}

async function shakeHands(
  socket: Socket,
  { code }: LanSyncOffer,
  secret: Uint8Array,
  listens: boolean,
  clock: Clock,
): Promise<SyncTransport> {
  const keys = syncKeys(secret, code, label, listens);
  const transport = await SealedTransport.over(new SocketFrames(socket), keys);
  try {
    await transport.greet(clock);
    return transport;
  } catch (error) {
    transport.cut();
    throw error;
  }
}
