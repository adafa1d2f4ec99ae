import { Over } from "#platform/over.ts";
import type { Limits } from "../limits.ts";

/** After it has used its share up, a line goes on in small pieces, so that others never wait long. */
const pauseMs = 30;
/** Reading a request or frame takes the thread as well, before anybody can count it. */
const readingMs = 0.05;

interface Step {
  readonly go: () => void;
  /** Nobody waits for it any more. */
  readonly end: () => void;
}

/** What one connection still has to do, in order. */
export type Steps = Set<Step>;

/** The time that somebody has taken of the relay's thread, and that their share of the time since then hasn't paid for. */
export class Debt {
  #ms = 0;
  #settledAt = performance.now();

  constructor(private readonly msPerSecond: () => number) {}

  add(ms: number): void {
    this.#ms += ms;
  }

  get isPaid(): boolean {
    return this.#settled() === 0;
  }

  /** Whether what was used is no more than a second's share. */
  get isSmall(): boolean {
    return this.#settled() < this.msPerSecond();
  }

  #settled(): number {
    const now = performance.now();
    this.#ms = Math.max(0, this.#ms - ((now - this.#settledAt) / 1000) * this.msPerSecond());
    this.#settledAt = now;
    return this.#ms;
  }
}

/** Lets one line do its work on the relay's thread, as much as its share allows. The rest waits. */
export class Turns {
  /** Of each connection one step at a time, so that a busy one doesn't keep others of its line waiting either. */
  #waiting = new Set<Steps>();
  readonly #own: Debt;
  #next: NodeJS.Timeout | undefined;

  constructor(
    limits: Pick<Limits, "lineThreadMs">,
    /** Whether somebody else would have to wait. */
    private readonly isShared: () => boolean,
    /** What all lines of its network owe. */
    private readonly network: Debt,
  ) {
    this.#own = new Debt(() => limits.lineThreadMs);
  }

  get idle(): boolean {
    return this.#waiting.size === 0 && this.#own.isPaid;
  }

  /**
   * Does it now if it can. Only what it does at once counts, and not what it then waits for. Fails with an `Over` when nobody
   * waits for it any more.
   */
  take<T>(steps: Steps, work: () => Promise<T>): Promise<T> {
    if (steps.size === 0 && this.#mayGo) return this.#do(work);
    return new Promise((resolve, reject) => {
      steps.add({
        go: () => this.#do(work).then(resolve, reject),
        end: () => reject(new Over("nobody waits for it")),
      });
      this.#waiting.add(steps);
      this.#next ??= setTimeout(() => this.#goOn(), pauseMs);
    });
  }

  /** Counts what was done before anybody could wait. */
  add(ms: number): void {
    if (!this.isShared()) return;
    this.#own.add(ms);
    this.network.add(ms);
  }

  /** Nobody waits for these any more. */
  drop(steps: Steps): void {
    for (const { end } of steps) end();
    steps.clear();
    this.#waiting.delete(steps);
  }

  stop(): void {
    clearTimeout(this.#next);
    for (const steps of this.#waiting) this.drop(steps);
  }

  get #mayGo(): boolean {
    return !this.isShared() || (this.#own.isSmall && this.network.isSmall);
  }

  #do<T>(work: () => Promise<T>): Promise<T> {
    const begun = performance.now();
    try {
      return work();
    } finally {
      this.add(performance.now() - begun + readingMs);
    }
  }

  #goOn(): void {
    for (const steps of this.#waiting) {
      if (!this.#mayGo) break;
      const [step] = steps;
      this.#waiting.delete(steps);
      if (!step) continue;
      steps.delete(step);
      if (steps.size > 0) this.#waiting.add(steps);
      step.go();
    }
    this.#next = this.#waiting.size > 0 ? setTimeout(() => this.#goOn(), pauseMs) : undefined;
  }
}
