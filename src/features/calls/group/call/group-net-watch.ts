/*
 * Rates this device's network in a group call and keeps what the other members say of theirs.
 * After `start`, each tick measures the connections that are up, stores the resulting level in the
 * call's state and sends it when it is new or when trouble lasts. Incoming `gnetq` messages are
 * kept with their time of arrival, and together with the state of the legs they give the member
 * who is worst off. The app is told to redraw when what is shown has changed.
 */
import { CallNetMeter } from "#net/health/call-net-meter.ts";
import { type CallNet, callNets } from "../../engine/call-session.ts";
import { readingOf } from "../../engine/connection/statistics.ts";
import type { Legs } from "../mesh/legs.ts";
import type { GroupReaders } from "../signalling/group-call-messages.ts";
import type { GroupScope } from "./group-scope.ts";

const tickMs = 2000;
/** Trouble is told again and again, so that silence can count as good news. */
const repeatMs = 4000;
/**
 * Twice `repeatMs`, so one late repeat doesn't hide the trouble: told at 0 s and due again at 4 s,
 * it holds until 8 s.
 */
const forgetMs = 8000;

/** Judges this side's network, tells the others, and knows whose is worst. */
export class GroupNetWatch {
  readonly #meters = new Map<string, CallNetMeter>();
  readonly #heard = new Map<string, { net: CallNet; at: number }>();
  /**
   * Lets the first comparison with `repeatMs` pass, whatever the steady clock reads.
   */
  #sentAt = Number.NEGATIVE_INFINITY;
  #shown = "";

  constructor(
    private readonly call: GroupScope,
    private readonly legs: Legs,
  ) {}

  readonly readers: GroupReaders = {
    gnetq: (from, { q: net }) => {
      const before = this.#heard.get(from)?.net ?? "good";
      // Stored even when the level is the same, because the new time keeps it fresh.
      this.#heard.set(from, { net, at: this.call.clock.steady() });
      if (net !== before) this.call.app.changed();
    },
  };

  /** The member whose network gives the most trouble; none when all are good. */
  get worstPeerNet(): { readonly member: string; readonly net: CallNet } | undefined {
    // Members with a leg count even if they never sent a word, as their connection may be under
    // repair.
    const members = new Set([...this.#heard.keys(), ...this.call.state.legs.keys()]);
    let worst: { member: string; net: CallNet } | undefined;
    for (const member of members) {
      const net = this.#netOf(member);
      // Relies on `callNets` running from best to worst. On a tie the member found first stays,
      // and "good" never counts.
      if (callNets.indexOf(net) > callNets.indexOf(worst?.net ?? "good")) worst = { member, net };
    }
    return worst;
  }

  start(): void {
    this.call.clock.every(tickMs, () => this.#tick());
  }

  forget(member: string): void {
    this.#heard.delete(member);
  }

  #netOf(member: string): CallNet {
    const heard = this.#heard.get(member);
    const isFresh = heard !== undefined && this.call.clock.steady() - heard.at <= forgetMs;
    const net = isFresh ? heard.net : "good";
    // A leg that is down after repair attempts outweighs a heard "good" or "poor". One that is
    // still connecting for the first time has no attempts and changes nothing.
    const isRepaired =
      !this.call.state.legs.get(member)?.up && (this.legs.all.get(member)?.repairAttempts ?? 0) > 0;
    return isRepaired && net !== "offline" ? "reconnecting" : net;
  }

  async #tick(): Promise<void> {
    const { call } = this;
    if (call.state.clock.tick(call.clock.now())) call.app.changed();
    const own = this.#qualityOf(await this.#measure());
    const isNew = own !== call.state.ownNet;
    if (isNew) {
      call.log("net", { own });
      call.state.ownNet = own;
    }
    // "good" is sent once, on the change; other levels are repeated. `ownNet` must be set before
    // this, since `#tell` sends it from the state.
    if (isNew || (own !== "good" && call.clock.steady() - this.#sentAt >= repeatMs)) this.#tell();
    const worst = this.worstPeerNet;
    const shown = `${own} ${worst?.member} ${worst?.net}`;
    if (shown !== this.#shown) call.app.changed();
    this.#shown = shown;
  }

  /** Whether each connection that is up and could be measured is poor. */
  async #measure(): Promise<boolean[]> {
    const { call, legs } = this;
    for (const member of this.#meters.keys()) if (!call.state.legs.has(member)) this.#meters.delete(member);
    const up = [...legs.all].filter(([member]) => call.state.legs.get(member)?.up);
    const measured = up.map(async ([member, leg]) => {
      const reports = await leg.stats();
      const meter = this.#meters.get(member) ?? new CallNetMeter();
      this.#meters.set(member, meter);
      // A leg without reports adds no entry, so it counts neither as good nor as poor.
      return reports.length > 0 ? [meter.feed(readingOf(reports))] : [];
    });
    return (await call.step(Promise.all(measured))).flat();
  }

  #qualityOf(poor: readonly boolean[]): CallNet {
    const { anyLegUp, app, state } = this.call;
    const legs = [...state.legs.values()];
    if (anyLegUp && legs.length > 0 && !legs.some(({ up }) => up))
      return app.connection.channelJoined ? "reconnecting" : "offline";
    // One good connection is enough: poor and good give "good", poor and poor give "poor". The
    // length is tested because `every` is true for an empty list.
    return poor.length > 0 && poor.every(Boolean) ? "poor" : "good";
  }

  #tell(): void {
    const { call } = this;
    this.#sentAt = call.clock.steady();
    if (call.app.connection.channelJoined) call.send({ kind: "gnetq", q: call.state.ownNet });
  }
}
