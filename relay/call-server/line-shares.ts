import { Serial } from "#core/serial.ts";
import type { Clock } from "#platform/clock.ts";

/** What one line gets of each second. */
const share = 0.3;
/** How many milliseconds of its time a line may use at once. */
const burst = 1000;

interface Line {
  guests: number;
  readonly work: Serial;
  /** When it has waited for all that it took. */
  paidAt: number;
}

/** Carries out work that takes time, once it is the turn of whoever asks. */
export type InTurn = <T>(work: () => Promise<T>) => Promise<T>;

/**
 * What guests say is read on the thread that forwards sound and pictures. So what comes from one line into the internet waits
 * for the rest of it, and for the time that it has taken while somebody else is there.
 */
export class LineShares {
  readonly #lines = new Map<string, Line>();

  constructor(private readonly clock: Clock) {}

  /** Returns what carries out a guest's work in its turn, and what ends its stay. */
  enter(from: string): { inTurn: InTurn; leave(): void } {
    const line = this.#lines.get(from) ?? { guests: 0, work: new Serial(), paidAt: 0 };
    this.#lines.set(from, line);
    line.guests++;
    return {
      inTurn: (work) => line.work.run(() => this.#carryOut(line, work)),
      leave: () => {
        line.guests--;
        this.#forget();
      },
    };
  }

  async #carryOut<T>(line: Line, work: () => Promise<T>): Promise<T> {
    const { clock } = this;
    const hasOthers = [...this.#lines.values()].some((other) => other !== line && other.guests > 0);
    if (!hasOthers) return work();
    const owed = line.paidAt - clock.steady();
    if (owed > 0) await clock.sleep(owed);
    const began = clock.steady();
    try {
      return await work();
    } finally {
      const now = clock.steady();
      line.paidAt = Math.max(line.paidAt, now - burst) + (now - began) / share;
    }
  }

  /** Forgets the lines of those who have gone and owe nothing. */
  #forget(): void {
    const now = this.clock.steady();
    for (const [from, { guests, paidAt }] of this.#lines)
      if (guests === 0 && paidAt < now) this.#lines.delete(from);
  }
}
