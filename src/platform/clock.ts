import { minute } from "#core/durations.ts";
import { PlatformError } from "./platform.ts";

export interface Timer {
  stop(): void;
}

/** The one source of time, so that tests can move it and a hidden window doesn't slow it. */
export abstract class Clock {
  /** Milliseconds since 1970, by the wall clock. */
  abstract now(): number;
  /** Milliseconds that never jump. */
  abstract steady(): number;
  /** The clock reports what `run` throws, since nobody awaits it. */
  abstract after(ms: number, run: () => unknown): Timer;

  every(ms: number, run: () => unknown): Timer {
    const clock = this;
    let timer = clock.after(ms, tick);
    function tick(): unknown {
      timer = clock.after(ms, tick);
      return run();
    }
    return { stop: () => timer.stop() };
  }

  /**
   * At a time of the wall clock, also when the computer slept in between: no timer counts its sleep. Or once that clock stands before
   * `since`, to which it can only have been set back.
   */
  at(time: number, run: () => unknown, since = Number.NEGATIVE_INFINITY): Timer {
    const clock = this;
    let timer = clock.after(0, tick);
    function tick(): unknown {
      const now = clock.now();
      const left = time - now;
      if (left <= 0 || now < since) return run();
      timer = clock.after(Math.min(left, clock.longestSleep), tick);
      return undefined;
    }
    return { stop: () => timer.stop() };
  }

  /** `at` looks at the wall clock at least this often, to notice that the computer has slept. */
  protected readonly longestSleep: number = minute;

  sleep(ms: number, signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const stop = () => {
        timer.stop();
        reject(new PlatformError("aborted", "aborted"));
      };
      const timer = this.after(ms, () => {
        signal?.removeEventListener("abort", stop);
        resolve();
      });
      if (signal?.aborted) stop();
      else signal?.addEventListener("abort", stop, { once: true });
    });
  }

  /** Yields to the event loop, so that the window can draw. Long work does so every few milliseconds. */
  breathe(): Promise<void> {
    return this.sleep(0);
  }

  /** Fails with "timeout" when the work takes longer, and then aborts the signal that the work was given. */
  async within<T>(ms: number, work: (late: AbortSignal) => Promise<T>): Promise<T> {
    const late = new AbortController();
    const over = new AbortController();
    const timeOut = (): never => {
      throw new PlatformError("timeout", "timed out");
    };
    try {
      return await Promise.race([work(late.signal), this.sleep(ms, over.signal).then(timeOut)]);
    } catch (error) {
      late.abort();
      throw error;
    } finally {
      over.abort();
    }
  }
}

/** Starts one timer of the machine, and returns a function that stops it. */
export type Ticks = (ms: number, run: () => void) => () => void;

/** Machines count the milliseconds of a timer in 31 bits; longer ones would fire at once. */
const longest = 2 ** 31 - 1;

export class MachineClock extends Clock {
  constructor(
    private readonly ticks: Ticks,
    private readonly failed: (error: unknown) => void,
  ) {
    super();
  }

  now(): number {
    return Date.now();
  }

  steady(): number {
    return performance.now();
  }

  after(ms: number, run: () => unknown): Timer {
    const clock = this;
    const due = clock.steady() + ms;
    let stop = clock.ticks(Math.min(Math.max(ms, 0), longest), tick);
    function tick(): void {
      const left = due - clock.steady();
      if (ms > longest && left > 0) stop = clock.ticks(Math.min(left, longest), tick);
      else guard(run, clock.failed);
    }
    return { stop: () => stop() };
  }
}

/** The clock of one account. Its timers end with it. */
export class AccountClock extends Clock {
  #timers = new Set<Timer>();

  constructor(
    private readonly clock: Clock,
    private readonly failed: (error: unknown) => void,
    private readonly ended: AbortSignal,
  ) {
    super();
    ended.addEventListener("abort", () => {
      for (const timer of this.#timers) timer.stop();
    });
  }

  now(): number {
    return this.clock.now();
  }

  steady(): number {
    return this.clock.steady();
  }

  /** Fails when the account ends. Its timer is stopped then, so the caller would otherwise wait for ever. */
  override sleep(ms: number, signal?: AbortSignal): Promise<void> {
    return super.sleep(ms, signal ? AbortSignal.any([signal, this.ended]) : this.ended);
  }

  override breathe(): Promise<void> {
    return this.clock.breathe();
  }

  after(ms: number, run: () => unknown): Timer {
    if (this.ended.aborted) return { stop() {} };
    const timer = this.clock.after(ms, () => {
      this.#timers.delete(timer);
      return guard(run, (error) => this.ended.aborted || this.failed(error));
    });
    this.#timers.add(timer);
    return {
      stop: () => {
        this.#timers.delete(timer);
        timer.stop();
      },
    };
  }
}

async function guard(run: () => unknown, failed: (error: unknown) => void): Promise<void> {
  try {
    await run();
  } catch (error) {
    failed(error);
  }
}
