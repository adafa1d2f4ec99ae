import { Family } from "#core/family.ts";

/** Follows the computer's own lock, which is another thing than Velmura's. A page can neither show above it nor lift it. */
export class Keyguard extends Family {
  #locked = false;
  #unfollow: (() => void) | undefined;

  override load(): void {
    this.#unfollow = this.app.program.platform.display.follow(() => this.syncLockedPhone());
    this.syncLockedPhone();
  }

  override stop(): void {
    this.#unfollow?.();
  }

  /** Only when the browser says so. */
  get phoneLocked(): boolean {
    return this.#locked;
  }

  syncLockedPhone(): void {
    const { locked } = this.app.program.platform.display;
    if (locked === this.#locked) return;
    this.#locked = locked;
    this.app.log("call", "locked_phone", { on: locked });
    this.app.changed();
  }

  /** Waits for the user to unlock it. False when the account has ended first, or the caller has given up. */
  async unlockPhone(givenUp?: AbortSignal): Promise<boolean> {
    const { ended, log } = this.app;
    const isOver = () => ended.aborted || givenUp?.aborted === true;
    this.syncLockedPhone();
    await this.app.until(() => !this.#locked || isOver());
    const ok = !isOver();
    log("call", "unlock_phone", { ok });
    return ok;
  }
}
