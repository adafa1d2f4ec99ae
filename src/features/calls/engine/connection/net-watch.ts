import { CallNetMeter } from "#net/health/call-net-meter.ts";
import type { RtcReport } from "#platform/rtc.ts";
import type { Alarm, Lifetime } from "../../lifetime.ts";
import type { CallNet } from "../call-session.ts";
import { readingOf } from "./statistics.ts";

const tickMs = 2000;
/**
 * Trouble is told again and again, so that silence can count as good news. Each time takes 6 kB or more for each peer, on a line that is
 * poor, so it is done at every third tick, also when that comes a little early.
 */
const repeatMs = 2.5 * tickMs;
const silenceSeconds = 8;

/** The call whose network is watched. */
export interface WatchedCall extends Lifetime {
  readonly state: { readonly ownNet: CallNet };
  /** Its connections have broken. */
  readonly isCut: boolean;
  set(change: { ownNet: CallNet }): void;
}

/** The people with whom the call is. */
export interface Peers {
  /** The statistics of the connections that stand, by whom they lead to. */
  stats(): Promise<readonly (readonly [peer: string, RtcReport[]])[]>;
  tell(net: CallNet): void;
  /** What is known of somebody's network has changed. */
  changed(): void;
}

/** Judges this side's network, tells the others, and keeps what they say of their own. */
export class NetWatch {
  readonly #meters = new Map<string, CallNetMeter>();
  readonly #heard = new Map<string, { net: CallNet; silence: Alarm }>();
  #isPoor = false;
  #sentAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly call: WatchedCall,
    private readonly peers: Peers,
  ) {}

  start(): void {
    this.call.clock.every(tickMs, () => this.#tick());
  }

  /** The members who have said something, the first one first. */
  get speakers(): Iterable<string> {
    return this.#heard.keys();
  }

  /** By their own latest word. */
  netOf(peer: string): CallNet {
    return this.#heard.get(peer)?.net ?? "good";
  }

  hear(peer: string, net: CallNet): void {
    const before = this.netOf(peer);
    const silence = this.#heard.get(peer)?.silence ?? this.call.newAlarm();
    this.#heard.set(peer, { net, silence });
    if (net === "good") silence.stop();
    else silence.set(silenceSeconds, () => this.hear(peer, "good"));
    if (net !== before) this.peers.changed();
  }

  forget(peer: string): void {
    this.#heard.get(peer)?.silence.stop();
    this.#heard.delete(peer);
    this.#meters.delete(peer);
  }

  judge(): void {
    const { call } = this;
    const own = this.#quality();
    if (own === call.state.ownNet) return;
    call.log("net", { own });
    call.set({ ownNet: own });
    this.#tell();
  }

  async #tick(): Promise<void> {
    const { call } = this;
    if (!call.isCut) await this.#measure();
    this.judge();
    if (call.state.ownNet !== "good" && call.clock.steady() - this.#sentAt >= repeatMs) this.#tell();
  }

  /** Looks how good the own network is. It is poor when each connection is. */
  async #measure(): Promise<void> {
    const all = await this.call.step(this.peers.stats());
    const poor = all.map(([peer, reports]) => {
      const meter = this.#meters.get(peer) ?? new CallNetMeter();
      this.#meters.set(peer, meter);
      return meter.feed(readingOf(reports));
    });
    this.#isPoor = poor.length > 0 && poor.every(Boolean);
  }

  #quality(): CallNet {
    const { app, isCut } = this.call;
    if (isCut) return app.connection.channelJoined ? "reconnecting" : "offline";
    return this.#isPoor ? "poor" : "good";
  }

  #tell(): void {
    const { call, peers } = this;
    this.#sentAt = call.clock.steady();
    if (call.app.connection.channelJoined) peers.tell(call.state.ownNet);
  }
}
