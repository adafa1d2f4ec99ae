import { Serial } from "#core/serial.ts";
import type { RtcDescription } from "#platform/rtc.ts";
import type { Alarm } from "../../lifetime.ts";
import type { CallScope } from "../call-scope.ts";
import type { CallWords } from "../signalling/call-messages.ts";
import { wordsLast } from "../signalling/call-signals.ts";
import type { Link } from "./call-link.ts";

/** After so many seconds an offer that nobody answers no longer holds back others. */
const answerPatience = 10;

/** Why a running call is negotiated anew, by the kinds of its two messages. */
const rounds = {
  video: { offer: "reoffer", answer: "reanswer" },
  screen: { offer: "sreoffer", answer: "sreanswer" },
  restart: { offer: "rsoffer", answer: "rsanswer" },
} as const;

export type Round = keyof typeof rounds;

interface OwnOffer {
  readonly round: Round;
  /** The number of a restart. */
  readonly n?: number | undefined;
}

/**
 * Offers and answers after the first pair, one at a time. When offers of both sides cross, the caller's wins: the caller
 * drops the callee's, and the callee answers and then makes its own again.
 */
export class Negotiation {
  readonly #turns = new Serial();
  readonly #patience: Alarm;
  /** The rounds that wait for the open offer to be answered. */
  #wanted: Round[] = [];
  #open: OwnOffer | undefined;
  #isOverdue = false;

  constructor(
    private readonly call: CallScope,
    private readonly link: Link,
  ) {
    this.#patience = call.newAlarm();
  }

  /** The own offer whose answer is expected any moment. */
  get awaited(): OwnOffer | undefined {
    return this.#isOverdue ? undefined : this.#open;
  }

  /** Done once the offer has left, or has its place behind another. */
  propose(round: Exclude<Round, "restart">): Promise<void> {
    this.#wanted.push(round);
    return this.#turns.run(() => this.#offerNext());
  }

  /** Looks for another path. This doesn't wait for an open offer, whose answer may have been lost with the former one. */
  restart(n: number): Promise<void> {
    return this.#turns.run(() => this.#offer({ round: "restart", n }));
  }

  /**
   * Answers an offer of the peer. `steps.before` may refuse it, and `steps.applied` adds what this side sends. Gives whether
   * it was answered.
   */
  answer(
    { round, n }: OwnOffer,
    offer: RtcDescription,
    steps: { before?(): boolean | Promise<boolean>; applied?(): void } = {},
  ): Promise<boolean> {
    const { call, link } = this;
    return this.#turns.run(async () => {
      if (this.awaited && !call.state.incoming) return false;
      if (steps.before && !(await steps.before())) return false;
      await call.step(link.connection.applyRemote(offer));
      const withdrawn = this.#close()?.round;
      if (withdrawn && withdrawn !== "restart") this.#wanted.unshift(withdrawn);
      steps.applied?.();
      this.#send({ kind: rounds[round].answer, sdp: await call.step(link.connection.answer()) }, n);
      this.#goOn();
      return true;
    });
  }

  /** Gives whether it was the answer to the open offer. */
  answered({ round, n }: OwnOffer, answer: RtcDescription): Promise<boolean> {
    return this.#turns.run(async () => {
      if (this.#open?.round !== round || this.#open.n !== n) return false;
      this.#close();
      this.#goOn();
      await this.call.step(this.link.connection.applyRemote(answer));
      return true;
    });
  }

  async #offerNext(): Promise<void> {
    const round = this.awaited ? undefined : this.#wanted.shift();
    if (round) await this.#offer({ round });
  }

  async #offer(own: OwnOffer): Promise<void> {
    const sdp = await this.call.step(this.link.connection.offer({ restartIce: own.round === "restart" }));
    this.#open = own;
    this.#isOverdue = false;
    this.#patience.set(answerPatience, () => {
      this.#isOverdue = true;
      this.#goOn();
      const { round } = own;
      if (round === "restart") return;
      // By then, it or its answer was lost with the line.
      this.#patience.set(wordsLast / 1000 - answerPatience, () => {
        this.#wanted.push(round);
        this.#goOn();
      });
    });
    this.#send({ kind: rounds[own.round].offer, sdp }, own.n);
  }

  #close(): OwnOffer | undefined {
    const open = this.#open;
    this.#open = undefined;
    this.#patience.stop();
    return open;
  }

  #goOn(): void {
    void this.call.attempt("renegotiate_fail", () => this.#turns.run(() => this.#offerNext()));
  }

  #send(words: CallWords, n: number | undefined): void {
    this.call.send(n === undefined ? words : { ...words, n });
  }
}
