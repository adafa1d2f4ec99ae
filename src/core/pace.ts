import type { Clock } from "#platform/clock.ts";
import { Serial } from "./serial.ts";

/** Milliseconds. */
const workFor = 8;

/** Keeps the window alive during a long run of small pieces of work, however many callers bring them at once. */
export class Pace {
  readonly #turns = new Serial();
  #restedAt = 0;

  constructor(private readonly clock: Pick<Clock, "steady" | "breathe">) {}

  /** To be awaited before each piece. */
  turn(): Promise<void> {
    return this.#turns.run(async () => {
      if (this.clock.steady() - this.#restedAt < workFor) return;
      await this.clock.breathe();
      this.#restedAt = this.clock.steady();
    });
  }
}
