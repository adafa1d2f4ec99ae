import type { Clock } from "#platform/clock.ts";

/** Rows that arrive faster than this aren't animated: a list full of fading rows can't be read, and slows typing. */
const calm = 200;

/** Knows which rows come in with a motion: each once, and none in a rush. */
export class Entrances {
  readonly #shown = new Set<string>();
  #last = -Infinity;

  constructor(private readonly clock: Clock) {}

  enters(key: string): boolean {
    return !this.#shown.has(key) && this.clock.steady() - this.#last > calm;
  }

  drew(keys: readonly string[]): void {
    const before = this.#shown.size;
    for (const key of keys) this.#shown.add(key);
    if (this.#shown.size > before) this.#last = this.clock.steady();
  }
}
