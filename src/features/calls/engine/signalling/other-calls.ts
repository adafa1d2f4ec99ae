/*
 * Keeps two memories about calls, both under a key of sender and call id: which calls are over,
 * and which candidates arrived before the offer they belong to. `read` sorts an incoming message
 * into one of them and ignores the other kinds. A call that is marked as over loses its parked
 * candidates and can't park new ones, while `takeParked` hands over what has gathered for a call
 * whose offer is there.
 */
import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { RtcCandidate } from "#platform/rtc.ts";
import { shortCallId } from "./call-id.ts";
import type { CallMessage } from "./call-messages.ts";

const mostOver = 64;
const parking = { calls: 8, candidates: 64, ms: minute };

/**
 * What is known of calls other than the present one: which are over, and the candidates that came before their offer.
 * Both are kept by sender, so that nobody can speak for a call of somebody else.
 */
export class OtherCalls {
  readonly #over = new RecentMap<true>(mostOver);
  readonly #parked = new Map<string, { at: number; candidates: RtcCandidate[] }>();

  constructor(private readonly app: AppState) {}

  read(from: string, message: CallMessage): void {
    const { callId, kind } = message;
    if (kind === "end" || kind === "answered" || kind === "reject") this.markOver(from, callId);
    else if (kind === "ice") this.#park(from, callId, [message.cand]);
    else if (kind === "ice_batch") this.#park(from, callId, message.cands);
  }

  isOver(peer: string, callId: string): boolean {
    return this.#over.has(keyOf(peer, callId));
  }

  markOver(peer: string, callId: string): void {
    this.#over.set(keyOf(peer, callId), true);
    this.#parked.delete(keyOf(peer, callId));
  }

  /**
   * Empties the place as it reads it, so a second call for the same id gives an empty list.
   */
  takeParked(peer: string, callId: string): RtcCandidate[] {
    const parked = this.#parked.get(keyOf(peer, callId));
    this.#parked.delete(keyOf(peer, callId));
    return parked?.candidates ?? [];
  }

  #park(peer: string, callId: string, more: readonly RtcCandidate[]): void {
    if (this.isOver(peer, callId)) return;
    const at = this.app.clock.now();
    // Stale entries go before the places are counted, or eight forgotten calls would keep out a
    // new one. Each further batch renews `at`, so the minute runs from the latest.
    for (const [key, parked] of this.#parked) if (at - parked.at > parking.ms) this.#parked.delete(key);
    const before = this.#parked.get(keyOf(peer, callId));
    if (!before && this.#parked.size >= parking.calls) return;
    // The earliest stay: with 60 parked and 10 more, the first 4 of the new ones fit.
    const candidates = [...(before?.candidates ?? []), ...more].slice(0, parking.candidates);
    this.#parked.set(keyOf(peer, callId), { at, candidates });
    this.app.log("call", "ice_early", { call: shortCallId(callId), n: candidates.length });
  }
}

function keyOf(peer: string, callId: string): string {
  return `${peer}|${callId}`;
}
