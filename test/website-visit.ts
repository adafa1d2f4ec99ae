import { randomUUID } from "node:crypto";
import { minute } from "#core/durations.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import { randomLetters } from "#crypto/primitives/primitives.ts";
import { vlmTotp } from "#crypto/primitives/totp.ts";
import type { Relay } from "#relay/relay.ts";
import { iso } from "#relay/server/times.ts";

const life = 5 * minute;
const mostTries = 5;
/** The digits may have changed while they were typed, or a moment earlier on a device whose clock is ahead. */
const lateness = [0, 30_000, -30_000];

/** Plays somebody who signs in on the website. */
export class WebsiteVisit {
  readonly sid4 = randomLetters("ABCDEFGHJKMNPQRSTUVWXYZ23456789", 4);
  readonly #ticket = randomUUID();
  readonly #until: number;
  #wrong = 0;

  constructor(
    private readonly relay: Relay,
    private readonly account: string,
  ) {
    this.#until = relay.clock.now() + life;
  }

  /** Asks the account's devices for the digits. A second call repeats the same request. */
  ask(): this {
    const request = { ticket: this.#ticket, sid4: this.sid4, until: iso(this.#until) };
    this.relay.website.announce(this.account, "web", request);
    return this;
  }

  /** Whether these six digits let the visitor in. */
  type(digits: string): Promise<boolean> {
    const { account, relay, sid4 } = this;
    const { clock, website } = relay;
    return relay.carryOut(() => {
      const now = clock.now();
      const known = website.keyOf(account);
      if (!known || known.locked_until > now || this.#until <= now) return false;
      const right = lateness.some((late) => vlmTotp.now(fromBase64(known.key), now - late) === digits);
      if (right) {
        website.openSession(account);
        website.announce(account, "web_ok", { sid4 });
      } else if (++this.#wrong === mostTries) {
        website.announce(account, "web_locked", { sid4, locked_until: iso(website.lock(account)) });
      }
      return right;
    });
  }
}
