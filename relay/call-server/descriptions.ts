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

/**
 * Descriptions are read on the thread that forwards sound and pictures. So those that come from one line into the internet wait
 * for each other, and for the time that they have taken.
 */
export class DescriptionShares {
  readonly #lines = new Map<string, { work: Serial; paidAt: number }>();

  constructor(private readonly clock: Clock) {}

  async take(from: string, read: () => Promise<void>): Promise<void> {
    const { clock } = this;
    const line = this.#lines.get(from) ?? { work: new Serial(), paidAt: 0 };
    this.#lines.set(from, line);
    await line.work
      .run(async () => {
        const early = line.paidAt - clock.steady();
        if (early > 0) await clock.sleep(early);
        const began = clock.steady();
        await read().finally(() => {
          const now = clock.steady();
          line.paidAt = Math.max(line.paidAt, now - burst) + (now - began) / share;
        });
      })
      .finally(() => this.#forget());
  }

  /** Those that owe nothing. */
  #forget(): void {
    const now = this.clock.steady();
    for (const [from, { work, paidAt }] of this.#lines)
      if (work.isEmpty && paidAt < now - burst) this.#lines.delete(from);
  }
}
