import { CallNetMeter } from "#net/health/call-net-meter.ts";
import type { CallScope } from "../call-scope.ts";
import type { CallNet } from "../call-session.ts";
import type { Readers } from "../signalling/call-messages.ts";
import type { Link } from "./call-link.ts";
import { readingOf } from "./statistics.ts";

const tickMs = 2000;
/** Trouble is told again and again, so that silence can count as good news. */
const repeatMs = 4000;
const forgetMs = 8000;

/** Judges this side's network, tells the peer, and keeps what the peer says of its own. */
export class NetWatch {
  readonly #meter = new CallNetMeter();
  #sentAt = Number.NEGATIVE_INFINITY;
  #heardAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly call: CallScope,
    private readonly link: Link,
  ) {}

  readonly readers: Readers = {
    netq: ({ q }) => {
      this.#heardAt = this.call.clock.steady();
      if (q !== this.call.state.peerNet) this.call.set({ peerNet: q });
    },
  };

  start(): void {
    this.call.clock.every(tickMs, () => this.#tick());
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
    const { clock, state } = call;
    if (state.clock.tick(clock.now())) call.set({ connectedAt: state.clock.displayStart(clock.now()) });
    if (!state.reconnecting) this.#meter.feed(readingOf(await call.step(this.link.stats())));
    this.judge();
    if (state.peerNet !== "good" && clock.steady() - this.#heardAt > forgetMs) call.set({ peerNet: "good" });
    if (state.ownNet !== "good" && clock.steady() - this.#sentAt >= repeatMs) this.#tell();
  }

  #quality(): CallNet {
    const { app, state } = this.call;
    if (state.reconnecting) return app.connection.channelJoined ? "reconnecting" : "offline";
    return this.#meter.poor ? "poor" : "good";
  }

  #tell(): void {
    const { call } = this;
    this.#sentAt = call.clock.steady();
    if (call.app.connection.channelJoined) call.send({ kind: "netq", q: call.state.ownNet });
  }
}
