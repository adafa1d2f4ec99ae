/*
 * Hands out signed challenges and checks the solutions that come back. A challenge carries its own
 * expiry, and its signature under a key made at construction shows that this instance issued it,
 * so only solved ones are remembered. `expect` is the gate: it returns quietly or throws.
 */
import { minute } from "#core/durations.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, randomBytes, sha256 } from "#crypto/primitives/primitives.ts";
import { leadingZeroBits } from "#crypto/primitives/proof-of-work.ts";
import type { Relay } from "../../relay.ts";
import type { Calls, Fields } from "../requests/calls.ts";
import type { Given } from "../requests/given.ts";
import { Refusal } from "../requests/refusal.ts";
import { ShortLived } from "../short-lived.ts";

const lifetime = 10 * minute;

/** Asks anonymous clients for a proof of work. Challenges are signed, so that none has to be stored. */
export class Work {
  #secret = randomBytes(32);
  #used: ShortLived<true>;

  constructor(private readonly relay: Relay) {
    this.#used = new ShortLived(relay.clock, lifetime);
  }

  readonly calls: Calls = { "GET /api/pow": () => this.challenge() };

  challenge(): Fields {
    const challenge = `${this.relay.clock.now() + lifetime}.${b64u(randomBytes(18))}`;
    return { challenge, bits: this.relay.limits.workBits, sig: this.#sign(challenge) };
  }

  /** Refuses whoever hasn't done it, with the code that the caller knows. A solution counts once. */
  expect(solution: Given | undefined, code = "pow_required"): void {
    const bits = this.relay.limits.workBits;
    // At zero bits nothing is asked, and even a missing solution passes.
    if (bits <= 0) return;
    const done = solution && this.#solves(solution, bits);
    if (!done) throw new Refusal(428, code);
  }

  #solves(solution: Given, bits: number): boolean {
    const challenge = solution.text("challenge");
    const until = Number(challenge.split(".")[0]);
    if (solution.text("sig") !== this.#sign(challenge) || until <= this.relay.clock.now()) return false;
    // The hash covers challenge and nonce together, so work done for one challenge is useless for
    // another. With 16 bits it must begin with two zero bytes, about 65,536 tries on average.
    if (leadingZeroBits(sha256(utf8(`${challenge}.${solution.text("nonce")}`))) < bits) return false;
    if (this.#used.get(challenge)) return false;
    // Marked only after every check has passed, so a failed try doesn't use the challenge up.
    this.#used.set(challenge, true);
    return true;
  }

  #sign(challenge: string): string {
    return b64u(hmacSha256(this.#secret, utf8(challenge)));
  }
}
