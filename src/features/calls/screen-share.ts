import type { Timer } from "#platform/clock.ts";
import { errorText } from "#platform/log-text.ts";
import type { RtcTrack } from "#platform/rtc.ts";
import type { Lifetime } from "./lifetime.ts";
import type { DeviceState } from "./live/device-state.ts";
import { cameraRefusal } from "./live/refusal.ts";

const screenTexts = {
  notConnected: "Screen share works once the call is connected.",
  refused: "Screen share was not allowed.",
  noTrack: "No screen track was produced.",
  failed: "Could not start screen share.",
  noFrames: "Sharing didn't start — try Share again",
} as const;

const secondsWithoutFrames = 30;

/** The call in which a screen is shared. */
export interface SharingCall extends Lifetime {
  readonly state: Readonly<DeviceState>;
  set(change: Partial<DeviceState>): void;
}

/** How the call sends it. */
export interface ScreenLane {
  /** The call is connected. */
  readonly isReady: boolean;
  /** Sends the screen in the place of the camera, or the camera again. */
  show(screen: RtcTrack | undefined): Promise<unknown>;
  framesEncoded(): Promise<number>;
  /** Tells the others that there is a screen to see, or none any more. */
  tell(on: boolean): void;
}

/** Sends the screen on a call's lane of video. The others are told once pictures really leave. */
export class ScreenShare {
  #track: RtcTrack | undefined;
  #watch: Timer | undefined;
  #isStarting = false;

  constructor(
    private readonly call: SharingCall,
    private readonly lane: ScreenLane,
  ) {
    call.onEnd(() => {
      this.#stopWatching();
      if (this.#track) call.app.calls.moving.leaveScreen(this.#track);
      this.#track = undefined;
    });
  }

  /** Gives a text for the user when it can't. */
  async startScreenShare(): Promise<string | undefined> {
    const { call } = this;
    if (!this.lane.isReady) return screenTexts.notConnected;
    if (call.state.sharingScreen || this.#isStarting) return undefined;
    this.#isStarting = true;
    try {
      return await this.#start();
    } catch (error) {
      if (call.isOver) return undefined;
      await this.stopScreenShare();
      call.app.log("error", "screen_share_fail", { err: errorText(error) });
      return cameraRefusal(error) ? screenTexts.refused : screenTexts.failed;
    } finally {
      this.#isStarting = false;
    }
  }

  /** Shares what was shared in the call that has moved here. */
  goOn(track: RtcTrack): void {
    void this.call.attempt("screen_fail", () => this.#share(track));
  }

  tellAgain(): void {
    if (this.lane.isReady) this.lane.tell(this.call.state.screenLive);
  }

  async stopScreenShare(): Promise<void> {
    const { call } = this;
    if (!call.state.sharingScreen) return;
    this.lane.tell(false);
    call.log("screen_share_off");
    call.set({ sharingScreen: false, screenLive: false });
    this.#release();
    await call.attempt("screen_fail", () => this.lane.show(undefined));
  }

  async #start(): Promise<string | undefined> {
    const { call } = this;
    const track = await call.step(call.app.program.platform.rtc.captureScreen(), (late) => late?.stop());
    if (!track) return screenTexts.noTrack;
    await this.#share(track);
    return undefined;
  }

  async #share(track: RtcTrack): Promise<void> {
    const { call, lane } = this;
    this.#track = track;
    track.onEnded(() => {
      if (this.#track === track) void this.stopScreenShare();
    });
    // From here on it shows and can be stopped, however long an offer has to wait for the peer's.
    call.log("screen_share_on", { scope: "screen" });
    call.set({ sharingScreen: true, screenLive: false, screenNote: undefined });
    await lane.show(track);
    const frames = await call.step(lane.framesEncoded());
    if (this.#track === track) this.#watchFrames(frames);
  }

  #watchFrames(frames: number): void {
    const { call, lane } = this;
    let seconds = 0;
    let before = frames;
    const watch = call.clock.every(1000, async () => {
      const now = await call.step(lane.framesEncoded());
      const flows = now > before;
      // A connection that is closed takes its frames along, so those of the start say nothing.
      before = now;
      if (this.#watch !== watch) return;
      if (flows) {
        this.#stopWatching();
        lane.tell(true);
        call.log("screen_live", { after_s: seconds });
        call.set({ screenLive: true });
      } else if (++seconds >= secondsWithoutFrames) {
        call.log("screen_no_frames", { scope: "screen" });
        await this.stopScreenShare();
        call.set({ screenNote: screenTexts.noFrames });
      }
    });
    this.#watch = watch;
  }

  #release(): void {
    this.#stopWatching();
    this.#track?.stop();
    this.#track = undefined;
  }

  #stopWatching(): void {
    this.#watch?.stop();
    this.#watch = undefined;
  }
}
