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
  abstract after(ms: number, run: () => unknown): Timer;

  every(ms: number, run: () => unknown): Timer {
    let timer = this.after(ms, tick);
    const clock = this;
    function tick(): unknown {
      timer = clock.after(ms, tick);
      return run();
    }
    return { stop: () => timer.stop() };
  }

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
}

/** Starts one timer of the machine and gives what stops it. */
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
    const due = this.steady() + ms;
    let stop = this.ticks(Math.min(Math.max(ms, 0), longest), tick);
    const clock = this;
    function tick(): void {
      const left = due - clock.steady();
      if (ms > longest && left > 0) stop = clock.ticks(Math.min(left, longest), tick);
      else clock.#run(run);
    }
    return { stop: () => stop() };
  }

  async #run(run: () => unknown): Promise<void> {
    try {
      await run();
    } catch (error) {
      this.failed(error);
    }
  }
}
