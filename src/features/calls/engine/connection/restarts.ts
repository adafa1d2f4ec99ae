/*
 * Carries an active call over a broken path. A loss pauses the call's clock and starts a deadline,
 * and the kick alarm then makes the caller offer a restart or the callee ask for one. Offers and
 * answers go through the shared negotiation, numbered so that late answers can be told apart,
 * while the peer's candidates are held until the matching description is in place. Recovery stops
 * the alarms and lets the clock run on.
 */
import type { Alarm } from "../../lifetime.ts";
import type { CallScope } from "../call-scope.ts";
import type { MessageOf, Readers } from "../signalling/call-messages.ts";
import type { Link } from "./call-link.ts";
import type { Candidates } from "./candidates.ts";
import { turnUrlsOf } from "./log-facts.ts";
import type { Negotiation } from "./negotiation.ts";
import type { NetWatch } from "./net-watch.ts";

/** In seconds. A path that is only disconnected often comes back by itself. */
const waits = { disconnected: 2, failed: 0, retry: 6, giveUp: 20 };
/**
 * In milliseconds, unlike the waits above.
 */
const serversMs = 4000;

/** Finds a new path when that of an active call breaks. The caller restarts the search; the callee asks it to. */
export class Restarts {
  /** The peer has said that it can. */
  peerRestarts = false;
  /**
   * Set at the first loss of a break only, so retries don't extend it.
   */
  readonly #giveUp: Alarm;
  readonly #kick: Alarm;
  readonly #retry: Alarm;
  /**
   * Covers the time before the offer has left, when the negotiation doesn't show it as awaited
   * yet.
   */
  #isPreparing = false;
  /**
   * For the log only. Matching an answer is the negotiation's work.
   */
  #lastNumber: number | undefined;
  /** Offers that have come and aren't answered yet. The peer's candidates belong to the last of them. */
  #unanswered = 0;

  constructor(
    private readonly call: CallScope,
    private readonly link: Link,
    private readonly negotiation: Negotiation,
    private readonly candidates: Candidates,
    private readonly net: NetWatch,
  ) {
    this.#giveUp = call.newAlarm();
    this.#kick = call.newAlarm();
    this.#retry = call.newAlarm();
  }

  readonly readers: Readers = {
    // A request is dropped while a restart offer is awaited, which lasts at most 10 s. With an
    // offer at 0 s, one at 6 s is ignored, and one at 12 s can start a new restart.
    rsreq: () => this.negotiation.awaited?.round !== "restart" && this.#restartIce("peer"),
    rsoffer: (message) => this.#onRestartOffer(message),
    rsanswer: (message) => this.#onRestartAnswer(message),
  };

  lost(why: "disconnected" | "failed"): void {
    const { call } = this;
    if (!call.state.reconnecting) {
      call.state.clock.pause(call.clock.now());
      call.log("pc_disconnected", { why });
      call.set({ reconnecting: true });
      this.#giveUp.set(waits.giveUp, () => {
        call.log("reconnect_timeout");
        call.fail();
      });
      // The way to the relay has probably broken too, and the restart needs it.
      call.app.relayChannel?.probe();
      this.net.judge();
    }
    // Also for a later report of the same break: "failed" 1 s after "disconnected" acts at once
    // instead of waiting out the 2 s.
    if (this.peerRestarts) this.#kickRestart(waits[why]);
  }

  recovered(): void {
    const { call } = this;
    const { clock, reconnecting } = call.state;
    if (!reconnecting) return;
    // A deadline left running would fail the call that has just recovered.
    for (const alarm of [this.#giveUp, this.#kick, this.#retry]) alarm.stop();
    const now = call.clock.now();
    clock.resume(now);
    call.log("pc_reconnected");
    call.set({ reconnecting: false, connectedAt: clock.displayStart(now) });
    this.net.judge();
  }

  #kickRestart(seconds: number): void {
    const { call } = this;
    // The callee's request repeats until an offer is answered or the path recovers: after
    // "disconnected" at 2, 8 and 14 s, before the deadline at 20 s.
    this.#kick.set(seconds, async () => {
      if (!call.state.incoming) return await this.#restartIce("lost");
      call.send({ kind: "rsreq" });
      call.log("ice_restart_ask");
      this.#kickRestart(waits.retry);
    });
  }

  async #restartIce(why: "peer" | "lost" | "retry"): Promise<void> {
    const { call } = this;
    if (call.state.incoming || call.state.phase !== "active" || !this.peerRestarts || this.#isPreparing)
      return;
    // Set before the first await, so that a request of the peer and an own alarm can't both get
    // past the check.
    this.#isPreparing = true;
    const restart = async () => {
      // Comes before the offer, so that the new search for candidates can use the new servers.
      await this.#refreshIceConfig();
      const n = call.host.nextRestartNumber();
      await this.negotiation.restart(n);
      this.#lastNumber = n;
      this.candidates.hold();
      call.log("ice_restart", { why, n });
      // Counts from when the offer has left, and does nothing if the path is back by then.
      this.#retry.set(waits.retry, () => call.state.reconnecting && this.#restartIce("retry"));
    };
    await call.attempt("ice_restart_fail", restart, { role: "offerer" });
    this.#isPreparing = false;
  }

  async #onRestartOffer({ n = 0, sdp }: MessageOf<"rsoffer">): Promise<void> {
    const { call, candidates } = this;
    if (!call.state.incoming || !this.link.isOpen) return;
    // If a second offer comes during the first answer, the count goes 2, 1, 0, and the candidates
    // are released only at 0.
    this.#unanswered++;
    candidates.hold();
    const before = async () => {
      await this.#refreshIceConfig();
      return true;
    };
    const answer = async () => {
      await this.negotiation.answer({ round: "restart", n }, sdp, { before });
      this.#kick.stop();
      call.log("ice_restart_in", { n });
    };
    await call.attempt("ice_restart_fail", answer, { role: "answerer" });
    if (--this.#unanswered === 0) candidates.release();
  }

  async #onRestartAnswer({ n, sdp }: MessageOf<"rsanswer">): Promise<void> {
    const { call } = this;
    let isStale = false;
    const apply = async () => {
      // If offer 5 has replaced offer 4, an answer numbered 4 is stale: the retry stays set and
      // the candidates stay held for answer 5.
      isStale = !(await this.negotiation.answered({ round: "restart", n }, sdp));
      call.log(isStale ? "ice_restart_answer_stale" : "ice_restart_done", { n, want: this.#lastNumber });
    };
    await call.attempt("ice_restart_fail", apply, { role: "apply" });
    if (isStale) return;
    this.#retry.stop();
    this.candidates.release();
  }

  /** The credentials may have run out since the call began. Without new ones, the old ones are tried. */
  async #refreshIceConfig(): Promise<void> {
    const { call, link } = this;
    const refresh = async () => {
      const servers = await call.clock.within(serversMs, () => link.iceServers());
      // An empty list must not replace the servers that the connection has.
      if (servers.length === 0) return;
      link.connection.setIceServers(servers);
      call.log("ice_cfg_refresh", { turn: turnUrlsOf(servers).length > 0 });
    };
    // Only the refresh's own failure is swallowed. What the step itself throws still reaches the
    // caller.
    await call.step(refresh().catch(() => {}));
  }
}
