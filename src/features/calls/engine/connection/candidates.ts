import type { Clock } from "#platform/clock.ts";
import type { RtcCandidate, RtcConnection } from "#platform/rtc.ts";
import { mostCandidates } from "../signalling/call-messages.ts";

const batchMs = 250;
const mostFailed = 32;

/**
 * The paths that both sides of a connection propose. Own ones leave in batches. The other side's wait for the description that
 * they belong to; those that couldn't be added are tried again after the next one.
 */
export class Candidates {
  readonly #outgoing: RtcCandidate[] = [];
  #isHeld = true;
  #waiting: RtcCandidate[] = [];
  #failed: RtcCandidate[] = [];
  /** Since the last description. */
  #taken = 0;

  constructor(
    private readonly clock: Clock,
    private readonly link: { readonly connection: RtcConnection },
    private readonly send: (candidates: RtcCandidate[]) => void,
  ) {}

  /** For the connection that takes the place of this one. */
  get untried(): RtcCandidate[] {
    return [...this.#waiting, ...this.#failed];
  }

  found(candidate: RtcCandidate): void {
    if (this.#outgoing.push(candidate) > 1) return;
    this.clock.after(batchMs, () => this.send(this.#outgoing.splice(0)));
  }

  /** Gives those that count: nobody needs more than `mostCandidates`. */
  take(candidates: readonly RtcCandidate[]): RtcCandidate[] {
    const taken = candidates.slice(0, mostCandidates - this.#taken);
    this.#taken += taken.length;
    if (this.#isHeld) this.#waiting.push(...taken);
    else for (const candidate of taken) this.#add(candidate);
    return taken;
  }

  /** Holds candidates back: an offer has left or come, and the other side looks for paths anew. */
  hold(): void {
    this.#isHeld = true;
  }

  /** The other side's description is applied. */
  release(): void {
    const candidates = this.untried;
    this.#isHeld = false;
    this.#waiting = [];
    this.#failed = [];
    this.#taken = 0;
    for (const candidate of candidates) this.#add(candidate);
  }

  /** Adds a path. One that can't be used is no fault while there are others, and the connection says when there are none. */
  #add(candidate: RtcCandidate): void {
    this.link.connection.addCandidate(candidate).catch(() => {
      this.#failed = [...this.#failed, candidate].slice(-mostFailed);
    });
  }
}
