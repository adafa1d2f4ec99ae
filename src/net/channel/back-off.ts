/** Seconds between two attempts; the last step holds for all that follow. */
const steps = [1, 2, 3, 5, 8, 12];
/** The seconds between two attempts when the application is in the background. */
const slowSteps = [5, 15, 30, 60, 120, 300];

/** How long it takes until the relay is dialled again. */
export type Pause = {
  /** The step that `ms` was taken from. */
  in: number;
  /** Counts the failures in a row, up to the last step. */
  attempt: number;
  ms: number;
  /** The relay itself said when to come back. */
  drain?: true;
};

export interface PauseWishes {
  /** The application is in the background. */
  slowly?: boolean;
  /** Milliseconds, when the relay itself said after how many. */
  asked?: number | undefined;
}

/** Waits longer after each failure in a row. */
export class BackOff {
  #failures = 0;

  next({ slowly = false, asked }: PauseWishes = {}): Pause {
    this.#failures = Math.min(this.#failures + 1, steps.length);
    const attempt = this.#failures;
    if (asked !== undefined) return { in: 1, attempt, ms: asked, drain: true };
    const step = (slowly ? slowSteps : steps)[attempt - 1] as number;
    // A random time in the second half of the step, so that clients which lost the relay together don't all return
    // together.
    const half = step * 500;
    return { in: step, attempt, ms: half + Math.floor(Math.random() * (half + 1)) };
  }

  reset(): void {
    this.#failures = 0;
  }
}
