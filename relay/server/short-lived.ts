import type { Clock } from "#platform/clock.ts";

const most = 100_000;

/** What is remembered for so long and no longer, and never too much of it. */
export class ShortLived<T> {
  #entries = new Map<string, { value: T; until: number }>();

  constructor(
    private readonly clock: Clock,
    private readonly lifetime: number,
  ) {}

  set(key: string, value: T): void {
    const now = this.clock.now();
    // All live equally long, so the oldest stand first.
    for (const [old, { until }] of this.#entries) {
      if (until > now && this.#entries.size < most) break;
      this.#entries.delete(old);
    }
    this.#entries.set(key, { value, until: now + this.lifetime });
  }

  /** Gives it once. */
  take(key: string): T | undefined {
    const value = this.get(key);
    this.#entries.delete(key);
    return value;
  }

  has(key: string): boolean {
    const entry = this.#entries.get(key);
    return entry !== undefined && entry.until > this.clock.now();
  }

  get(key: string): T | undefined {
    return this.has(key) ? this.#entries.get(key)?.value : undefined;
  }
}
