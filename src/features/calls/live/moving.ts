import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { Timer } from "#platform/clock.ts";
import type { RtcTrack } from "#platform/rtc.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import { moveMs } from "../group/rings/group-joining.ts";

/** No group has this id. */
const unnamed = "";

/** A call ends here and goes on in another one, as when somebody is added to it. Its output and the shared screen go along. */
export class Moving extends Family {
  #timer: Timer | undefined;
  #screen: RtcTrack | undefined;
  /** The groups in whose calls it may go on. */
  readonly #into = new Set<string>();

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({ mediaOpened: () => this.end(), moved: () => this.begin() });
  }

  get isUnderWay(): boolean {
    return this.#timer !== undefined;
  }

  /** The call is about to end here. Whoever only has the peer's word for the group doesn't name it yet. */
  begin(into = unnamed): void {
    this.#into.add(into);
    this.#timer?.stop();
    this.#timer = this.app.clock.after(moveMs, () => this.end());
  }

  /** Gives up the move of a call into this group. The peer may have moved it into another one. */
  giveUp(into: string): void {
    this.#into.delete(into);
    if (this.#into.size === 0) this.end();
  }

  /** The user didn't get into the other call. The chat says why. */
  fail(why: string): void {
    const { group, live } = this.app.calls;
    if (!live) this.end();
    group.noteForChat(why);
  }

  /** Ends the move: there is another call, or there will be none. */
  end(): void {
    this.#timer?.stop();
    this.#timer = undefined;
    this.#into.clear();
    this.#screen?.stop();
    this.#screen = undefined;
    this.app.calls.routes.endIfSilent();
  }

  /** Nothing of a call goes on behind the lock, nor after it without the user. */
  override storeClosed(): void {
    this.end();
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

  /** The user is in this group's call. Gives the screen that is to be shared there: no other call gets it. */
  arrive(gid: string): RtcTrack | undefined {
    const screen = this.#into.has(gid) ? this.#screen : undefined;
    if (screen) this.#screen = undefined;
    this.end();
    return screen;
  }
}
