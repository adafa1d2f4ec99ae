import { Family } from "#core/family.ts";

/** Counts the views in sight that must not be captured. A browser has no means to prevent that, so nothing is blocked. */
export class ScreenSecurity extends Family {
  #holds = 0;

  get holds(): number {
    return this.#holds;
  }

  acquire(): void {
    this.#holds++;
  }

  release(): void {
    this.#holds = Math.max(0, this.#holds - 1);
  }
}
