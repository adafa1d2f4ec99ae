import type { Clock } from "#platform/clock.ts";

/** The relay names whole seconds. Two texts written in a row would change places if each better guess counted. */
const precision = 1000;

/** By how many milliseconds this computer's clock is ahead of the relay's, or behind when below 0. */
export class ClockLead {
  #lead = 0;
  /** How far the wall clock is from the one that never jumps. */
  #gap: number;
  #doubtSince: number | undefined;

  /** `keep` is given each new lead, and the one before. */
  constructor(
    private readonly clock: Pick<Clock, "now" | "steady">,
    private readonly keep: (lead: number, before: number) => void,
  ) {
    this.#gap = clock.now() - clock.steady();
  }

  /** The lead that the computer had in its last run counts until the relay answers. */
  recall(lead: number): void {
    this.#lead = lead;
    // The clock may have been set while Velmura was closed.
    this.#doubtSince = this.clock.steady();
  }

  get ms(): number {
    this.#followJumps();
    return this.#lead;
  }

  /** When, by the steady clock, the wall clock may last have been set, unless the relay has said since what time it is. */
  get doubtSince(): number | undefined {
    this.#followJumps();
    return this.#doubtSince;
  }

  /**
   * Each answer of the relay names the second in which it was written: after `askedAt`, and before now. In between, the line may
   * have been slow or the computer asleep, so what is known of the lead changes only as far as it must.
   */
  note(askedAt: number, date = ""): void {
    const writtenAt = Date.parse(date);
    if (Number.isNaN(writtenAt)) return;
    const known = this.ms;
    const least = askedAt - (writtenAt + 999);
    const most = this.clock.now() - writtenAt;
    const lead = Math.min(most, Math.max(least, known));
    if (Math.abs(lead - known) >= precision) this.#change(lead);
    this.#doubtSince = undefined;
  }

  /**
   * Looks whether the clock was set. A jump ahead may also be a computer that has slept, which changes nothing. So it counts only where it
   * brings the clock nearer to the relay's.
   */
  #followJumps(): void {
    const gap = this.clock.now() - this.clock.steady();
    const jump = gap - this.#gap;
    if (Math.abs(jump) < precision) return;
    this.#gap = gap;
    this.#doubtSince = this.clock.steady();
    const moved = this.#lead + jump;
    if (jump < 0 || Math.abs(moved) < Math.abs(this.#lead)) this.#change(moved);
  }

  #change(lead: number): void {
    const before = this.#lead;
    this.#lead = Math.round(lead);
    this.keep(this.#lead, before);
  }
}
