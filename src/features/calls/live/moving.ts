import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { Timer } from "#platform/clock.ts";
import type { RtcTrack } from "#platform/rtc.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import { moveMs } from "../group/rings/group-joining.ts";

/** A call ends here and goes on in another one, as when somebody is added to it. Its output and the shared screen go along. */
export class Moving extends Family {
  #timer: Timer | undefined;
  #screen: RtcTrack | undefined;

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({ mediaOpened: () => this.end(), moved: () => this.begin() });
  }

  get isUnderWay(): boolean {
    return this.#timer !== undefined;
  }

  /** The call is about to end here. */
  begin(): void {
    this.#timer?.stop();
    this.#timer = this.app.clock.after(moveMs, () => this.end());
  }

  /** The other call has what it takes along, or there will be none. */
  end(): void {
    this.#timer?.stop();
    this.#timer = undefined;
    this.takeScreen()?.stop();
    this.app.calls.routes.endIfSilent();
  }

  override stop(): void {
    this.end();
  }

  /** The call in which it was shared has ended. */
  leaveScreen(screen: RtcTrack): void {
    if (!this.isUnderWay) return void screen.stop();
    this.#screen = screen;
    // The browser has a button for that as well.
    screen.onEnded(() => {
      if (this.#screen === screen) this.#screen = undefined;
    });
  }

  takeScreen(): RtcTrack | undefined {
    const screen = this.#screen;
    this.#screen = undefined;
    return screen;
  }
}
