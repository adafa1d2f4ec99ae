import { createHmac, randomBytes } from "node:crypto";
import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";
import { hour } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import { whoGivesWay } from "../server/shares/places.ts";
import { Allocation, type Tenant } from "./allocation.ts";
import { passwordOf, readUsername, realm, signingKey } from "./credentials.ts";
import { machineAddresses, mayForward } from "./peer-rules.ts";
import {
  type Attributes,
  classes,
  type Endpoint,
  isChannel,
  methods,
  nameOf,
  readChannelData,
  readEndpoint,
  StunMessage,
  uint32,
  writeEndpoint,
  writeStun,
} from "./stun.ts";

/** Seconds for which an allocation lives without a refresh. */
const lifetime = 600;
/** A call goes on past the expiry of its credentials, but not for ever. */
const longestOverstay = 24 * hour;
/** Far more than any packet of a call; leaves room for the header that is put around it. */
const largestPacket = 16_384;
/** Browsers name one in a request. A packet could name a thousand, and keep the whole relay busy with checking them. */
const mostPeersAtOnce = 16;
const udp = 17;

const errors = {
  400: "Bad Request",
  401: "Unauthorized",
  403: "Forbidden",
  437: "Allocation Mismatch",
  438: "Stale Nonce",
  441: "Wrong Credentials",
  442: "Unsupported Transport Protocol",
  443: "Peer Address Family Mismatch",
  486: "Allocation Quota Reached",
  508: "Insufficient Capacity",
} as const;

/** The attributes of a success, or the code of an error. */
type Outcome = Attributes | keyof typeof errors;

/** Tells callers their outside address (STUN), and carries the packets of those who can't reach each other (TURN). */
export class TurnServer {
  readonly #socket = createSocket("udp4");
  readonly #byClient = new Map<string, Allocation>();
  readonly #byRelayed = new Map<string, Allocation>();
  readonly #nonceKey = randomBytes(32);

  private constructor(
    private readonly relay: Pick<Relay, "clock" | "limits" | "failed">,
    /** Where callers reach this machine. */
    private readonly address: string,
    private readonly secret: string,
  ) {}

  /** Fails when the port is taken. */
  static async start(relay: TurnServer["relay"], at: Endpoint, secret: string): Promise<TurnServer> {
    const server = new TurnServer(relay, at.address, secret);
    try {
      await server.#listen(server.#socket, at.port, (bytes, from) => server.#fromClient(bytes, from));
      return server;
    } catch (error) {
      server.stop();
      throw error;
    }
  }

  get endpoint(): Endpoint {
    return { address: this.address, port: this.#socket.address().port };
  }

  stop(): void {
    for (const allocation of this.#byClient.values()) this.#release(allocation);
    this.#socket.close();
  }

  async #listen(socket: Socket, port: number, hear: (bytes: Buffer, from: Endpoint) => unknown) {
    socket.on("message", async (bytes, from) => {
      try {
        // Nothing can be sent to port 0, so such a sender is forged.
        if (from.port > 0 && bytes.length <= largestPacket) await hear(bytes, from);
      } catch (error) {
        this.relay.failed("turn", error);
      }
    });
    const listening = once(socket, "listening");
    // Behind a NAT, the address that callers use belongs to no interface of this machine.
    socket.bind(port, machineAddresses().includes(this.address) ? this.address : "0.0.0.0");
    await listening;
    socket.on("error", (error) => this.relay.failed("turn", error));
  }

  async #fromClient(bytes: Buffer, client: Endpoint): Promise<void> {
    const allocation = this.#byClient.get(nameOf(client));
    const onChannel = readChannelData(bytes);
    if (onChannel) return this.#toPeer(allocation, allocation?.peerOn(onChannel.channel), onChannel.data);
    const message = StunMessage.read(bytes);
    if (message?.class === classes.request) await this.#answer(message, client);
    else if (message?.class === classes.indication && message.method === methods.send)
      this.#toPeer(allocation, readEndpoint(message.get("peerAddress")), message.get("data"));
  }

  #toPeer(from: Allocation | undefined, peer: Endpoint | undefined, data: Buffer | undefined): void {
    if (!from?.relayed || !peer?.port || !data || !from.permits(peer.address)) return;
    const neighbour = this.#byRelayed.get(nameOf(peer));
    if (neighbour) this.#toClient(neighbour, data, from.relayed);
    else if (peer.address !== this.address) send(from.socket, data, peer);
  }

  #toClient(allocation: Allocation, data: Buffer, peer: Endpoint): void {
    const wrapped = allocation.wrap(data, peer);
    if (wrapped) send(this.#socket, wrapped, allocation.tenant.client);
  }

  async #answer(request: StunMessage, client: Endpoint): Promise<void> {
    const { method, id } = request;
    const reply = (outcome: Outcome, key?: Buffer) => {
      const bytes =
        typeof outcome === "number"
          ? writeStun(method | classes.error, this.#describe(outcome, client), { id, key })
          : writeStun(method | classes.success, outcome, { id, key });
      send(this.#socket, bytes, client);
    };
    if (method === methods.binding) return reply({ mappedAddress: writeEndpoint(client) });

    const username = request.get("username")?.toString() ?? "";
    const user = readUsername(username);
    const key = signingKey(username, passwordOf(this.secret, username));
    if (!user || !request.isSignedWith(key)) return reply(401);
    if (!request.get("nonce")?.equals(this.#nonceFor(client))) return reply(438);
    const overdue = this.relay.clock.now() - user.until;
    if (overdue >= (method === methods.allocate ? 0 : longestOverstay)) return reply(401);

    const allocation = this.#byClient.get(nameOf(client));
    if (method === methods.allocate && !allocation) {
      const tenant = { client, username, holder: user.holder, request: id };
      return reply(await this.#allocate(request, tenant), key);
    }
    if (!allocation) return reply(437, key);
    if (allocation.tenant.username !== username) return reply(441, key);
    // Until its port is open, this can only be a repeat of the request that is being answered.
    if (allocation.relayed) reply(this.#serve(request, allocation, allocation.relayed), key);
  }

  async #allocate(request: StunMessage, tenant: Tenant): Promise<Outcome> {
    const { clock, limits } = this.relay;
    if (request.get("transport")?.[0] !== udp) return 442;
    const all = [...this.#byClient.values()];
    const held = all.filter((other) => other.tenant.holder === tenant.holder);
    if (held.length >= limits.turnAllocationsEach) return 486;
    if (all.length >= limits.turnAllocations) {
      const last = lastOfLargest(all, tenant);
      if (!last) return 508;
      this.#release(last);
    }

    const allocation = new Allocation(tenant, createSocket("udp4"), clock);
    this.#byClient.set(nameOf(tenant.client), allocation);
    this.#prolong(allocation);
    try {
      await this.#listen(allocation.socket, 0, (data, peer) => this.#toClient(allocation, data, peer));
    } catch (error) {
      this.relay.failed("turn", error);
      this.#release(allocation);
      return 508;
    }
    allocation.relayed = { address: this.address, port: allocation.socket.address().port };
    this.#byRelayed.set(nameOf(allocation.relayed), allocation);
    return this.#serve(request, allocation, allocation.relayed);
  }

  /** A signed request of a client that has an allocation. */
  #serve(request: StunMessage, allocation: Allocation, relayed: Endpoint): Outcome {
    switch (request.method) {
      case methods.allocate:
        if (!request.id.equals(allocation.tenant.request)) return 437;
        return {
          relayedAddress: writeEndpoint(relayed),
          mappedAddress: writeEndpoint(allocation.tenant.client),
          lifetime: uint32(lifetime),
        };
      case methods.refresh: {
        const ends = request.number("lifetime") === 0;
        if (ends) this.#release(allocation);
        else this.#prolong(allocation);
        return { lifetime: uint32(ends ? 0 : lifetime) };
      }
      case methods.createPermission: {
        const peers = this.#peersOf(request, allocation.tenant);
        if (typeof peers === "number") return peers;
        return peers.every(({ address }) => allocation.permit(address)) ? {} : 508;
      }
      case methods.channelBind: {
        const peers = this.#peersOf(request, allocation.tenant);
        if (typeof peers === "number") return peers;
        const channel = (request.number("channel") ?? 0) >>> 16;
        return isChannel(channel) && allocation.bind(channel, peers[0]) ? {} : 400;
      }
      default:
        return 400;
    }
  }

  /** The server's own address is allowed for the sake of its other allocations; `#toPeer` sends to nothing else there. */
  #peersOf(request: StunMessage, { client }: Tenant): [Endpoint, ...Endpoint[]] | keyof typeof errors {
    const peers = request.all("peerAddress").map(readEndpoint);
    if (peers.length > mostPeersAtOnce) return 508;
    if (!peers.every((peer) => peer !== undefined)) return 443;
    // Asked anew each time: the machine may have got another address since the server started.
    const where = { own: this.address, machine: machineAddresses(), client: client.address };
    const isAllowed = ({ address }: Endpoint) => address === this.address || mayForward(address, where);
    if (!peers.every(isAllowed)) return 403;
    const [first, ...others] = peers;
    return first ? [first, ...others] : 400;
  }

  #prolong(allocation: Allocation): void {
    allocation.liveFor(lifetime * 1000, () => this.#release(allocation));
  }

  #release(allocation: Allocation): void {
    this.#byClient.delete(nameOf(allocation.tenant.client));
    if (allocation.relayed) this.#byRelayed.delete(nameOf(allocation.relayed));
    allocation.close();
  }

  #describe(code: keyof typeof errors, client: Endpoint): Attributes {
    const number = uint32((Math.floor(code / 100) << 8) | (code % 100));
    const errorCode = Buffer.concat([number, Buffer.from(errors[code])]);
    if (code !== 401 && code !== 438) return { errorCode };
    return { errorCode, realm: Buffer.from(realm), nonce: this.#nonceFor(client) };
  }

  /**
   * The nonce for a client. It is good for one address and this hour, so that a request can't be replayed elsewhere, and strangers cost no
   * memory.
   */
  #nonceFor(client: Endpoint): Buffer {
    const about = `${nameOf(client)} ${Math.floor(this.relay.clock.now() / hour)}`;
    return Buffer.from(createHmac("sha256", this.#nonceKey).update(about).digest("hex").slice(0, 24));
  }
}

/**
 * Who gives way to a newcomer. Accounts cost nothing, so addresses share the server. Hundreds of people may have the same one, so
 * the accounts behind it share what it has.
 */
function lastOfLargest(all: readonly Allocation[], { client, holder }: Tenant): Allocation | undefined {
  const elsewhere = whoGivesWay(all, ({ tenant }) => tenant.client.address, client.address);
  const { address } = elsewhere?.tenant.client ?? client;
  const neighbours = all.filter(({ tenant }) => tenant.client.address === address);
  return whoGivesWay(neighbours, ({ tenant }) => tenant.holder, elsewhere ? "" : holder) ?? elsewhere;
}

/** A packet that can't be sent is lost like any other. */
function send(socket: Socket, bytes: Buffer, { address, port }: Endpoint): void {
  socket.send(bytes, port, address, () => {});
}
