import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";

/** Until the relay has said what time it is, nothing is deleted for so long: a computer may start hours ahead. */
const patience = 2 * minute;

/** Whether something has had its time. What a wrong clock deletes is lost. */
export class Endings extends Family {
  /** The last question to the relay what time it is, and the connection on which it was asked. */
  #asked: { readonly on: number; readonly answer: Promise<void> } | undefined;
  /** By the steady clock. A start may have waited behind its lock, where the relay isn't asked. */
  #openSince: number | undefined;

  /**
   * By the relay's time. What is over by it isn't shown. Until the relay has answered, it is the earlier of two: the clock here may have
   * been set right since it last did.
   */
  get now(): number {
    const { clock, connection } = this.app;
    return connection.isClockDoubtful ? Math.min(clock.now(), connection.sharedNow) : connection.sharedNow;
  }

  /** Whether what is over may be deleted by now. Before that, it is only hidden. */
  get mayDelete(): boolean {
    const { clock, connection } = this.app;
    this.#openSince ??= clock.steady();
    const since = connection.clockDoubtSince;
    return since === undefined || clock.steady() - Math.max(since, this.#openSince) >= patience;
  }

  /**
   * For whoever notes or ends something's time. On a clock that is about to be set right, a message would be gone before it was read, or
   * stay for hours. Each connection is asked once.
   */
  async learnTime(): Promise<void> {
    const { connection } = this.app;
    if (!connection.isClockDoubtful) return;
    if (this.#asked?.on !== connection.letInAt)
      this.#asked = { on: connection.letInAt, answer: connection.checkClock() };
    await this.#asked.answer;
  }
}
