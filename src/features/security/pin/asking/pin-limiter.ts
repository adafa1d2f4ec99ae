import { day, hour } from "#core/durations.ts";
import { asInteger, readJsonObject } from "#core/json.ts";
import type { Clock } from "#platform/clock.ts";

const longest = day;

/** Makes people who try PINs wait longer each time. Setting the clock of the computer doesn't help them. */
export class PinLimiter {
  #failures = 0;
  #until = 0;
  #seen = 0;
  /** The end of the wait on the monotonic clock, which can't be set but doesn't survive a restart. */
  #steadyUntil = 0;

  constructor(
    private readonly clock: Pick<Clock, "now" | "steady">,
    stored = "",
  ) {
    const { n, until, seen } = readJsonObject(stored) ?? {};
    [this.#failures, this.#until, this.#seen] = [n, until, seen].map(countOf) as [number, number, number];
  }

  get failures(): number {
    return this.#failures;
  }

  /** How long further tries are refused. */
  remainingMs(): number {
    const now = this.#observe();
    return Math.max(0, this.#until - now, this.#steadyUntil - this.clock.steady());
  }

  fail(): void {
    const now = this.#observe();
    this.#failures++;
    const wait = waitAfter(this.#failures);
    if (wait === 0) return;
    this.#until = now + wait;
    this.#steadyUntil = this.clock.steady() + wait;
  }

  /** Gives whether there was anything to forget. */
  reset(): boolean {
    if (this.#failures === 0 && this.#until === 0) return false;
    this.#failures = 0;
    this.#until = 0;
    this.#steadyUntil = 0;
    return true;
  }

  encode(): string {
    return JSON.stringify({ n: this.#failures, until: this.#until, seen: this.#seen });
  }

  /** A clock that was set back leaves the wait as long as it was. */
  #observe(): number {
    const now = this.clock.now();
    if (now < this.#seen) this.#until = this.#until > this.#seen ? now + this.#until - this.#seen : 0;
    this.#seen = now;
    return now;
  }
}

/** Half an hour after the third time, and twice as long after each that follows. */
function waitAfter(failures: number): number {
  return failures < 3 ? 0 : Math.min((hour / 2) * 2 ** (failures - 3), longest);
}

function countOf(value: unknown): number {
  return Math.max(0, asInteger(value) ?? 0);
}
