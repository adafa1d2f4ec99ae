import type { Clock } from "#platform/clock.ts";

const tickMs = 2000;
/** Ticks that are further apart mean that the computer has slept, or that its clock was set. */
const longestTickMs = 20_000;

/** The talk time of a call. It runs only while sound flows, and the computer is awake. */
export class CallClock {
  #started = false;
  #accumulated = 0;
  #runningSince: number | undefined;
  #seenAt = 0;

  get started(): boolean {
    return this.#started;
  }

  start(now: number): void {
    if (this.#started) return;
    this.#started = true;
    this.resume(now);
  }

  pause(now: number): void {
    this.#accumulated = this.elapsedMs(now);
    this.#runningSince = undefined;
  }

  resume(now: number): void {
    if (!this.#started || this.#runningSince !== undefined) return;
    this.#runningSince = now;
    this.#seenAt = now;
  }

  /** Ticks for as long as the call's own time runs. `slept` is called after each sleep of the computer, with its length. */
  follow(callTime: Clock, slept: (ms: number) => void): void {
    callTime.every(tickMs, () => {
      const ms = this.tick(callTime.now());
      if (ms !== 0) slept(ms);
    });
  }

  /** For every few seconds. Gives how long the computer has slept since the last one, which is below 0 if its clock was set back. */
  tick(now: number): number {
    const ms = this.#runningSince === undefined ? 0 : now - this.#until(now);
    if (ms !== 0) {
      this.pause(now);
      this.resume(now);
    }
    this.#seenAt = now;
    return ms;
  }

  elapsedMs(now: number): number {
    const until = this.#until(now);
    return this.#accumulated + Math.max(0, until - (this.#runningSince ?? until));
  }

  elapsedSeconds(now: number): number {
    return Math.trunc(this.elapsedMs(now) / 1000);
  }

  /** When a call without pauses would have had to begin to be this long now. */
  displayStart(now: number): number | undefined {
    return this.#started ? now - this.elapsedMs(now) : undefined;
  }

  #until(now: number): number {
    const passed = now - this.#seenAt;
    return passed < 0 || passed > longestTickMs ? this.#seenAt : now;
  }
}
