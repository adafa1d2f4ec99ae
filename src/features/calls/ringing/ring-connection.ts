import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import type { Timer } from "#platform/clock.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import type { CallPhase } from "../engine/call-session.ts";
import { callCid } from "../engine/signalling/call-id.ts";

/** No ring is older. */
const ringRemembered = 75_000;
const probeEvery = 4000;
/** For so long after a wake, its offer is expected. */
const wakeLasts = 20_000;
const longestHold = 15_000;
const holdLooksEvery = 250;

/** What a ringing call needs of the connection to the relay: that it stands, and that nothing else keeps it busy. */
export class RingConnection extends Family {
  readonly #ringsDone = new OncePer(this.app.clock, ringRemembered);
  /** When each of these was to be told, while there was no connection. */
  readonly #ringsDoneQueued = new Map<string, number>();
  #probes: Timer | undefined;
  #ringWakeAt: number | undefined;

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({
      phase: (phase, before, { callId }) => {
        if (before === "incoming") this.ringDone(callCid(callId));
        if (phase === "active" || phase === "ended") this.#ringWakeAt = undefined;
        this.#syncRingProbe(phase);
      },
      ringOver: (why, { callId }) => {
        app.log("call", why === "busy" ? "offer_dropped_kept_ring" : "native_ring_cleared", { why });
        this.ringDone(callCid(callId));
      },
    });
  }

  override joined(): void {
    const queued = [...this.#ringsDoneQueued];
    this.#ringsDoneQueued.clear();
    for (const [cid, at] of queued) if (this.app.clock.now() - at <= ringRemembered) this.ringDone(cid);
  }

  /** Tells the relay, once, that this device no longer rings for a call. */
  ringDone(cid: string): void {
    const { clock, log, relayChannel } = this.app;
    if (!relayChannel) {
      this.#ringsDoneQueued.set(cid, clock.now());
      return;
    }
    if (!this.#ringsDone.take(cid)) return;
    relayChannel.ringDone(cid);
    log("call", "ring_done", { live: relayChannel.joined });
    if (!relayChannel.joined) this.bringUp();
  }

  /** An offer waits at the relay. */
  noteRingWake(): void {
    this.#ringWakeAt = this.app.clock.now();
  }

  bringUp(): void {
    const { connection, relayChannel, settings, start } = this.app;
    if (!settings.connectedMode || start.isClosed) return;
    if (relayChannel) relayChannel.ensureConnected();
    else this.app.aside("connect_fail", connection.connectChannel());
  }

  /** Runs the catching up after a join, now or when no call comes first any more. Returns a way to call it off. */
  afterCallSettles(job: () => void): Timer | undefined {
    const { clock, log } = this.app;
    if (!this.#callFirst) return void job();
    const since = clock.now();
    log("call", "housekeeping_held", { what: "join" });
    const looks = clock.every(holdLooksEvery, () => {
      const ms = clock.now() - since;
      if (this.#callFirst && ms < longestHold) return;
      looks.stop();
      log("call", "housekeeping_run", { what: "join", ms });
      job();
    });
    return looks;
  }

  /** Whether a call comes first: it rings, connects, or is about to arrive. */
  get #callFirst(): boolean {
    const { phase } = this.app.calls.engine;
    if (phase === "incoming" || phase === "connecting") return true;
    if (phase === "active" || phase === "outgoing" || this.#ringWakeAt === undefined) return false;
    return this.app.clock.now() - this.#ringWakeAt < wakeLasts;
  }

  /** Probes the connection while it rings: one that has died in silence would lose the answer, or the caller's giving up. */
  #syncRingProbe(phase: CallPhase): void {
    if (phase === "outgoing" || phase === "incoming") {
      this.#probes ??= this.app.clock.every(probeEvery, () => this.app.relayChannel?.probe());
    } else {
      this.#probes?.stop();
      this.#probes = undefined;
    }
  }
}
