/*
 * Keeps one count for each name in fixed minutes of the clock, and throws a 429 when an addition
 * would pass the caller's bound.
 */
import { minute } from "#core/durations.ts";
import type { Clock } from "#platform/clock.ts";
import { Refusal } from "../requests/refusal.ts";

/** Counts what somebody does in a minute, and refuses what is more than people do. */
export class Rates {
  #counts = new Map<string, number>();
  #minute = 0;

  constructor(private readonly clock: Clock) {}

  count(who: string, most: number, times = 1): void {
    const now = this.clock.now();
    const current = Math.floor(now / minute);
    if (current !== this.#minute) this.#counts.clear();
    this.#minute = current;
    const count = (this.#counts.get(who) ?? 0) + times;
    if (count > most) {
      // At 12.3 seconds into a minute this gives 48. What is refused isn't counted, since the
      // throw comes before the `set`.
      const wait = Math.ceil(((current + 1) * minute - now) / 1000);
      throw new Refusal(429, "rate_limited", {}, { "retry-after": `${wait}` });
    }
    this.#counts.set(who, count);
  }
}
