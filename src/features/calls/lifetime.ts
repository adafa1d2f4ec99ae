import type { AppState } from "#core/hall.ts";
import { AccountClock, type Clock, type Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { Over } from "#platform/over.ts";
import type { Fields } from "#platform/platform.ts";

/**
 * The time in which a call runs, or one of its connections. Once it is over its timers never fire and its steps never go on,
 * so nobody has to check for that.
 */
export abstract class Lifetime {
  readonly #end = new AbortController();
  readonly clock: Clock;

  constructor(readonly app: AppState) {
    this.clock = new AccountClock(app.clock, (error) => logError(app.log, "timer", error), this.#end.signal);
  }

  abstract log(event: string, fields?: Fields): void;

  get isOver(): boolean {
    return this.#end.signal.aborted;
  }

  /**
   * Every `await` of a call goes through here. It doesn't outlast the call, since a browser may leave the work on a connection
   * that was closed unsettled for ever. `release` frees a result that came too late.
   */
  step<T>(work: Promise<T>, release?: (late: T) => void): Promise<T> {
    const { signal } = this.#end;
    return new Promise((resolve, reject) => {
      const abandon = () => reject(new Over());
      if (signal.aborted) abandon();
      signal.addEventListener("abort", abandon, { once: true });
      const settle = () => signal.removeEventListener("abort", abandon);
      work
        .then((result) => {
          settle();
          if (signal.aborted) release?.(result);
          else resolve(result);
        }, reject)
        .finally(settle);
    });
  }

  /** For steps without which the call goes on: a failure is logged under this event. Gives whether they were done. */
  async attempt(event: string, work: () => Promise<unknown>, fields: Fields = {}): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      if (!this.isOver) logError(this.app.log, event, error, fields);
      return false;
    }
  }

  /** Whatever a part holds beyond memory is freed here. */
  onEnd(release: () => void): void {
    this.#end.signal.addEventListener("abort", () => {
      try {
        release();
      } catch (error) {
        logError(this.app.log, "call_release_fail", error);
      }
    });
  }

  newAlarm(): Alarm {
    return new Alarm(this.clock);
  }

  protected finish(): void {
    this.#end.abort();
  }
}

/** A timer that replaces itself when it is set again. */
export class Alarm {
  #timer: Timer | undefined;

  constructor(private readonly clock: Clock) {}

  get isSet(): boolean {
    return this.#timer !== undefined;
  }

  set(seconds: number, run: () => unknown): void {
    this.stop();
    this.#timer = this.clock.after(seconds * 1000, () => {
      this.#timer = undefined;
      return run();
    });
  }

  stop(): void {
    this.#timer?.stop();
    this.#timer = undefined;
  }
}
