import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import { RecentMap } from "#core/recent-map.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import type { PeerBundles } from "./peer-bundles.ts";

const askPause = 15_000;
const mostAnswers = 1000;
/** Anybody can make thousands of claims, and one that is forgotten counts as new each time its envelope is tried again. */
const mostClaims = 100_000;

/** "later": nobody can tell now, so the envelope has to wait. */
export type Verdict = "yes" | "no" | "later";

/** What an envelope says of its sender before it is opened: a key, a device or a certificate. */
export interface Claim {
  readonly name: string;
  /** Whether the claim holds, by what is known right now. */
  holds(): boolean | Promise<boolean>;
}

/**
 * Asks the relay about claims that don't fit what is known. Anybody can write an envelope in anybody's name,
 * so only one question in a while may be in vain for a peer. In
 * between, the last answer judges the claims that came before it, and newer ones wait.
 */
export class SenderChecks {
  readonly #asks: OncePer;
  /** Counts claims and questions, to tell which came first. */
  #turn = 0;
  readonly #firstClaimed = new RecentMap<number>(mostClaims);
  readonly #lastAnswered = new RecentMap<number>(mostAnswers);
  #ownPublishedKey: string | undefined;

  constructor(
    private readonly app: AppState,
    private readonly bundles: PeerBundles,
  ) {
    this.#asks = new OncePer(app.clock, askPause);
  }

  /** Whether the relay names this identity key for the account. */
  checkIdKey(peer: string, key: string): Promise<Verdict> {
    if (peer !== this.app.relayAccountId) {
      return this.check(peer, { name: key, holds: () => this.bundles.publishedIdKey(peer) === key });
    }
    const claim = { name: key, holds: () => this.#ownPublishedKey === key };
    return this.#check("own key", claim, async () => {
      const bundle = await this.app.ownRelay.fetchBundle(peer).catch(() => undefined);
      this.#ownPublishedKey = bundle?.identity_key;
      return bundle !== undefined;
    });
  }

  /** Judges a claim, if need be after the account's keys and devices were fetched anew. */
  async check(peer: string, claim: Claim): Promise<Verdict> {
    const { devices, relayAccountId } = this.app;
    if (peer === relayAccountId) return this.#check(peer, claim, () => devices.refreshDevices());
    await this.bundles.idle(peer);
    return this.#check(peer, claim, async () => {
      this.bundles.markStale(peer);
      return (await this.bundles.renew(peer)) !== "none" || this.bundles.gone.has(peer);
    });
  }

  /** `ask` gives whether the relay answered. */
  async #check(subject: string, claim: Claim, ask: () => Promise<boolean>): Promise<Verdict> {
    if (await claim.holds()) return "yes";
    // Strangers choose how long it is.
    const name = shaHex(`${subject}|${claim.name}`);
    const claimed = this.#firstClaimed.get(name) ?? ++this.#turn;
    this.#firstClaimed.set(name, claimed);
    if (!this.#asks.take(subject)) return (this.#lastAnswered.get(subject) ?? 0) > claimed ? "no" : "later";
    const asked = ++this.#turn;
    if (!(await ask())) return "later";
    this.#lastAnswered.set(subject, asked);
    if (!(await claim.holds())) return "no";
    // What is true is known from now on, so nobody can have the relay asked with it again.
    this.#asks.forget(subject);
    return "yes";
  }
}
