import { Serial } from "#core/serial.ts";
import type { Clock } from "#platform/clock.ts";

/** Of one kind in one section. Browsers write up to a hundred. */
const mostAlike = 150;
/** The sizes in which a camera sends. Each has a receiver of its own. */
const mostSizes = 10;
/** A group names all sections, of which there may be hundreds. */
const longestLine = 5000;

/**
 * A description without what would only take time, since the engine compares lines with all others of their kind. It needs no
 * candidates either: it learns where a client is from the packets that come.
 */
export function withoutBallast(sdp: string): string {
  const alike = new Map<string, number>();
  const counts = (line: string): boolean => {
    if (line.length > longestLine || /^a=(end-of-)?candidate/.test(line)) return false;
    if (line.startsWith("m=")) alike.clear();
    const [kind = ""] = line.split(":", 1);
    const count = (alike.get(kind) ?? 0) + 1;
    alike.set(kind, count);
    return count <= (kind === "a=rid" ? mostSizes : mostAlike);
  };
  return sdp.split(/\r?\n/).filter(counts).join("\r\n");
}

/** What one line gets of each second. */
const share = 0.3;
/** It may use so much of its time at once. */
const burst = 1000;

interface Line {
  guests: number;
  readonly work: Serial;
  /** When it has waited for all that it took. */
  paidAt: number;
}

/**
 * Descriptions are read on the thread that forwards sound and pictures. So those of one line into the internet wait for each
 * other, and for the time that they have taken while somebody else is there.
 */
export class DescriptionShares {
  readonly #lines = new Map<string, Line>();

  constructor(private readonly clock: Clock) {}

  /** Returns what carries out a guest's work in its turn, and what ends its stay. */
  enter(from: string): { inTurn(work: () => Promise<void>): Promise<void>; leave(): void } {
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

  async #carryOut(line: Line, work: () => Promise<void>): Promise<void> {
    const { clock } = this;
    const hasOthers = [...this.#lines.values()].some((other) => other !== line && other.guests > 0);
    if (!hasOthers) return work();
    await clock.sleep(Math.max(0, line.paidAt - clock.steady()));
    const began = clock.steady();
    try {
      await work();
    } finally {
      const now = clock.steady();
      line.paidAt = Math.max(line.paidAt, now - burst) + (now - began) / share;
    }
  }

  /** Whoever has gone and owes nothing. */
  #forget(): void {
    const now = this.clock.steady();
    for (const [from, { guests, paidAt }] of this.#lines)
      if (guests === 0 && paidAt < now) this.#lines.delete(from);
  }
}
