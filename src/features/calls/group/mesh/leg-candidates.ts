import type { RtcCandidate } from "#platform/rtc.ts";
import { mostCandidates } from "../../engine/signalling/call-messages.ts";
import type { Leg } from "./leg.ts";

const batchMs = 250;
const mostFailed = 32;

/**
 * The paths that both sides of a leg propose. Own ones leave in batches. The member's wait for the description that they
 * belong to; those that couldn't be added are tried again after the next one.
 */
export class LegCandidates {
  readonly #outgoing: RtcCandidate[] = [];
  #waiting: RtcCandidate[];
  #failed: RtcCandidate[] = [];

  constructor(
    private readonly leg: Leg,
    early: readonly RtcCandidate[],
  ) {
    this.#waiting = [...early];
  }

  /** For the leg that takes the place of this one. */
  get untried(): RtcCandidate[] {
    return [...this.#waiting, ...this.#failed];
  }

  found(candidate: RtcCandidate): void {
    const { leg } = this;
    if (this.#outgoing.push(candidate) > 1) return;
    leg.clock.after(batchMs, () => leg.send({ kind: "ice", cands: this.#outgoing.splice(0) }));
  }

  async take(candidates: readonly RtcCandidate[]): Promise<void> {
    const { leg } = this;
    const isEarly = !leg.hasRemote || leg.offerPending;
    if (isEarly) this.#waiting = [...this.#waiting, ...candidates].slice(0, mostCandidates);
    else for (const candidate of candidates) await this.#add(candidate);
  }

  /** A description of the member has just been applied. */
  async release(): Promise<void> {
    const candidates = this.untried;
    this.#waiting = [];
    this.#failed = [];
    for (const candidate of candidates) await this.#add(candidate);
  }

  async #add(candidate: RtcCandidate): Promise<void> {
    const { leg } = this;
    const isAdded = await leg.step(
      leg.connection.addCandidate(candidate).then(
        () => true,
        () => false,
      ),
    );
    if (!isAdded) this.#failed = [...this.#failed, candidate].slice(-mostFailed);
  }
}
