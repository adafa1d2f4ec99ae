/** The talk time of a call. It runs only while sound flows. */
export class CallClock {
  #started = false;
  #accumulated = 0;
  #runningSince: number | undefined;

  get started(): boolean {
    return this.#started;
  }

  start(now: number): void {
    if (this.#started) return;
    this.#started = true;
    this.#runningSince = now;
  }

  pause(now: number): void {
    this.#accumulated = this.elapsedMs(now);
    this.#runningSince = undefined;
  }

  resume(now: number): void {
    if (this.#started) this.#runningSince ??= now;
  }

  elapsedMs(now: number): number {
    return this.#accumulated + Math.max(0, now - (this.#runningSince ?? now));
  }

  elapsedSeconds(now: number): number {
    return Math.trunc(this.elapsedMs(now) / 1000);
  }

  /** When a call without pauses would have had to begin to be this long now. */
  displayStart(now: number): number | undefined {
    return this.#started ? now - this.elapsedMs(now) : undefined;
  }
}
