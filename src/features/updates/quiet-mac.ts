import type { Platform } from "#platform/platform.ts";

/**
 * A desktop's own notice that an update is ready, behind which the update screen waits until the user asks for it.
 * No platform raises it in this build, so the screen never waits.
 */
export class QuietMac {
  #showing = false;

  constructor(private readonly log: Platform["log"]) {}

  get showing(): boolean {
    return this.#showing;
  }

  /** The notice goes with an offer that was withdrawn. */
  sight(build: number | undefined): void {
    if (build === undefined) this.#showing = false;
  }

  showNow(): void {
    if (!this.#showing) return;
    this.log("update", "quiet_mac_show_now");
    this.#showing = false;
  }
}
