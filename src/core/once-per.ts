import type { Clock } from "#platform/clock.ts";
import { RecentMap } from "./recent-map.ts";

/**
 * Lets something happen at most once in so long for each name, such as a peer's. Strangers may choose the names, so
 * only the latest are remembered.
 */
export class OncePer {
  readonly #last: RecentMap<number>;

  constructor(
    private readonly clock: Pick<Clock, "now">,
    /** Milliseconds. */
    private readonly pause: number,
    mostNames = 1000,
  ) {
    this.#last = new RecentMap(mostNames);
  }

  /** Whether it may happen now. If so, the pause begins. */
  take(name: string): boolean {
    if (!this.isDue(name)) return false;
    this.note(name);
    return true;
  }

  /** Whether it may happen now. */
  isDue(name: string): boolean {
    return !this.isRecent(name);
  }

  /** Whether it has happened lately, so that the pause isn't over. A clock that was set back ends the pause, or it could last for years. */
  isRecent(name: string): boolean {
    const passed = this.clock.now() - (this.#last.get(name) ?? Number.NEGATIVE_INFINITY);
    return passed >= 0 && passed < this.pause;
  }

  /** The names for which it has happened lately. */
  get recent(): string[] {
    return Array.from(this.#last, ([name]) => name).filter((name) => this.isRecent(name));
  }

  /** Notes that it has happened just now, which begins the pause. */
  note(name: string): void {
    this.#last.set(name, this.clock.now());
  }

  /** Ends the pause. */
  forget(name: string): void {
    this.#last.delete(name);
  }

  clear(): void {
    this.#last.clear();
  }
}
