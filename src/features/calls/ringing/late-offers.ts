import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import type { CallEndReason, CallSession } from "../engine/call-session.ts";
import { callCid } from "../engine/signalling/call-id.ts";

/** What became of the call lies right behind its offer in the queue. */
const heldFor = 4000;
/** The relay may yet say what time it is, and that the call isn't late. */
const heldInDoubt = 7000;
const mostSettled = 64;

/** An offer that comes too late to ring is a missed call, unless another device of the user has answered or declined it. */
export class LateOffers extends Family {
  /** The offers that wait, by caller and call, since anybody may name another's call. */
  readonly #held = new Map<string, { call: CallSession; timer: Timer }>();
  readonly #settled = new RecentMap<true>(mostSettled);

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({
      // By the right time it wasn't late.
      phase: (phase, _, { callId, peer }) => phase === "incoming" && this.#release(nameOf(peer, callId)),
      late: (call) => this.#holdStaleRing(call),
      control: (from, message) => {
        const name = nameOf(from, message.callId);
        if (message.kind === "answered") this.#settleStaleRing(name, "answeredElsewhere");
        if (message.kind === "end" && message.reason === "declined") this.#settleStaleRing(name, "declined");
      },
    });
  }

  /** Settles all rings that still wait: their offers are gone from the relay, and the history is about to close. */
  override hangUp(): void {
    for (const name of this.#held.keys()) this.#settleStaleRing(name, "noAnswer");
  }

  override chatDeleted({ contact }: Conversation): void {
    for (const [name, { call }] of this.#held) if (call.peer === contact.accountId) this.#release(name);
  }

  #holdStaleRing(call: CallSession): void {
    const name = nameOf(call.peer, call.callId);
    if (this.#held.has(name) || this.#settled.get(name)) return;
    const { clock, connection } = this.app;
    const wait = connection.isClockDoubtful ? heldInDoubt : heldFor;
    const timer = clock.after(wait, () => this.#settleStaleRing(name, "noAnswer"));
    this.#held.set(name, { call, timer });
  }

  #settleStaleRing(name: string, reason: CallEndReason): void {
    const call = this.#release(name);
    if (!call) return;
    // The user may have declined it behind the lock, when only the wake line knew of it.
    const chosen = this.app.calls.answering.takeEarly(callCid(call.callId)) ?? "answer";
    const how = reason === "noAnswer" && chosen !== "answer" ? "declined" : reason;
    this.app.log("call", "stale_ring_logged", { how });
    this.app.calls.log.recordCall(call, how, 0);
  }

  #release(name: string): CallSession | undefined {
    const held = this.#held.get(name);
    if (!held) return undefined;
    this.#held.delete(name);
    held.timer.stop();
    this.#settled.set(name, true);
    return held.call;
  }
}

function nameOf(peer: string, callId: string): string {
  return `${peer} ${callId}`;
}
