import type { Socket } from "node:dgram";
import { minute } from "#core/durations.ts";
import type { Clock, Timer } from "#platform/clock.ts";
import { classes, type Endpoint, framed, methods, nameOf, writeEndpoint, writeStun } from "./stun.ts";

const permissionLife = 5 * minute;
const channelLife = 10 * minute;
/** Of permissions, and of channels. A client needs one for each candidate of its peer. */
const mostPeers = 128;

/** The client that asked for an allocation, and how. */
export interface Tenant {
  readonly client: Endpoint;
  readonly username: string;
  readonly holder: string;
  /** The transaction id of its request, which it repeats when the answer was lost. */
  readonly request: Buffer;
}

/** A port that the server holds for one client, and the peers who may reach the client through it. */
export class Allocation {
  /** Until when, by address. */
  readonly #permissions = new Map<string, number>();
  readonly #channels = new Map<number, { peer: Endpoint; until: number }>();
  /** The reverse of `#channels`, by the peer's name. */
  readonly #channelOf = new Map<string, number>();
  #expiry: Timer | undefined;
  /** Where peers send to; none until the socket is bound. */
  relayed: Endpoint | undefined;

  constructor(
    readonly tenant: Tenant,
    readonly socket: Socket,
    private readonly clock: Clock,
  ) {}

  liveFor(ms: number, expire: () => void): void {
    this.#expiry?.stop();
    this.#expiry = this.clock.after(ms, expire);
  }

  close(): void {
    this.#expiry?.stop();
    this.socket.close();
  }

  /** False when there is no room for it. */
  permit(address: string): boolean {
    this.#dropExpired();
    if (!this.#permissions.has(address) && this.#permissions.size >= mostPeers) return false;
    this.#permissions.set(address, this.clock.now() + permissionLife);
    return true;
  }

  permits(address: string): boolean {
    return (this.#permissions.get(address) ?? 0) > this.clock.now();
  }

  /** False when channel or peer is bound to another, or there is no room for it. */
  bind(channel: number, peer: Endpoint): boolean {
    this.#dropExpired();
    const bound = this.#channelOf.get(nameOf(peer));
    const isFree = bound === undefined && !this.#channels.has(channel) && this.#channels.size < mostPeers;
    if ((bound !== channel && !isFree) || !this.permit(peer.address)) return false;
    this.#channels.set(channel, { peer, until: this.clock.now() + channelLife });
    this.#channelOf.set(nameOf(peer), channel);
    return true;
  }

  peerOn(channel: number): Endpoint | undefined {
    const bound = this.#channels.get(channel);
    return bound && bound.until > this.clock.now() ? bound.peer : undefined;
  }

  /** What a peer has sent, in the form in which the client gets it. None from a peer without permission. */
  wrap(data: Buffer, peer: Endpoint): Buffer | undefined {
    if (!this.permits(peer.address)) return undefined;
    const channel = this.#channelOf.get(nameOf(peer));
    if (channel && this.peerOn(channel)) return framed(channel, data);
    return writeStun(methods.data | classes.indication, { peerAddress: writeEndpoint(peer), data });
  }

  #dropExpired(): void {
    for (const address of this.#permissions.keys())
      if (!this.permits(address)) this.#permissions.delete(address);
    for (const [name, channel] of this.#channelOf) {
      if (this.peerOn(channel)) continue;
      this.#channels.delete(channel);
      this.#channelOf.delete(name);
    }
  }
}
