import type { RtcCandidate } from "#platform/rtc.ts";
import type { CallScope } from "../call-scope.ts";
import { mostCandidates, type Readers } from "../signalling/call-messages.ts";
import type { Link } from "./call-link.ts";
import { candidateFacts } from "./log-facts.ts";

const batchMs = 250;

/** The paths that each side proposes. Own ones leave in batches; the peer's wait for the description that they belong to. */
export class Candidates {
  readonly #outgoing: RtcCandidate[] = [];
  /** None while they can be added at once. */
  #waiting: RtcCandidate[] | undefined = [];
  #taken = 0;

  constructor(
    private readonly call: CallScope,
    private readonly link: Link,
  ) {}

  readonly readers: Readers = {
    ice: ({ cand }) => this.take([cand]),
    ice_batch: ({ cands }) => this.take(cands),
  };

  found(candidate: RtcCandidate): void {
    const { call } = this;
    call.app.log("call", "cand_out", candidateFacts(candidate.candidate));
    if (this.#outgoing.push(candidate) > 1) return;
    call.clock.after(batchMs, () => call.send({ kind: "ice_batch", cands: this.#outgoing.splice(0) }));
  }

  take(candidates: readonly RtcCandidate[]): void {
    for (const candidate of candidates.slice(0, mostCandidates - this.#taken)) {
      this.#taken++;
      if (candidate.candidate) this.call.app.log("call", "cand_in", candidateFacts(candidate.candidate));
      if (this.#waiting) this.#waiting.push(candidate);
      else this.#add(candidate);
    }
  }

  /** A restart has begun, and the peer looks for paths anew. */
  hold(): void {
    this.#waiting ??= [];
    this.#taken = this.#waiting.length;
  }

  /** The peer's description is applied. */
  release(): void {
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const candidate of waiting) this.#add(candidate);
  }

  #add(candidate: RtcCandidate): void {
    // A path that can't be used is no fault while there are others, and the connection says when there are none.
    this.link.connection.addCandidate(candidate).catch(() => {});
  }
}
