/*
 * Captures the screen, puts it on the call's video lane and watches the encoder until frames
 * leave. A share runs from start() through capture and, if the lane is new, an offer to the peer;
 * a timer then either reports it live or takes it back. The same class handles the peer's offers,
 * answers and on/off words. The current track and timer are shared by these paths, so code that
 * resumes after an await compares them with its own before going on.
 */
import type { Timer } from "#platform/clock.ts";
import { errorText } from "#platform/log-text.ts";
import type { RtcTrack } from "#platform/rtc.ts";
import type { CallScope } from "../call-scope.ts";
import type { CallLink } from "../connection/call-link.ts";
import { videoFramesEncoded } from "../connection/statistics.ts";
import { cameraRefusal } from "../set-up.ts";
import type { MessageOf, Readers } from "../signalling/call-messages.ts";
import type { LocalMedia } from "./local-media.ts";

export const screenTexts = {
  notConnected: "Screen share works once the call is connected.",
  refused: "Screen share was not allowed.",
  noTrack: "No screen track was produced.",
  failed: "Could not start screen share.",
  noFrames: "Sharing didn't start — try Share again",
} as const;

const secondsWithoutFrames = 30;

/** Sends the screen on the call's lane of video. The peer is told once pictures really leave. */
export class ScreenShare {
  #track: RtcTrack | undefined;
  #watch: Timer | undefined;
  /**
   * Covers the time before sharingScreen is set, while the capture is still pending. Without it a
   * second start() would open a second capture.
   */
  #isStarting = false;

  constructor(
    private readonly call: CallScope,
    private readonly link: CallLink,
    private readonly media: LocalMedia,
  ) {
    call.onEnd(() => this.#release());
  }

  readonly readers: Readers = {
    sreoffer: (message) => this.call.attempt("screen_fail", () => this.#answer(message)),
    sreanswer: (message) => this.call.attempt("screen_fail", () => this.#answered(message)),
    screen_on: () => this.#peerShares(true),
    screen_off: () => this.#peerShares(false),
  };

  /** Gives a text for the user when it can't. */
  async start(): Promise<string | undefined> {
    const { call } = this;
    if (call.state.phase !== "active") return screenTexts.notConnected;
    if (call.state.sharingScreen || this.#isStarting) return undefined;
    this.#isStarting = true;
    try {
      return await this.#start();
    } catch (error) {
      if (call.isOver) return undefined;
      // Does nothing if the failure came before sharingScreen was set, as with a refused capture.
      // Later it ends the share and clears the screen from the lane.
      await this.stop();
      call.app.log("error", "screen_share_fail", { err: errorText(error) });
      return cameraRefusal(error) ? screenTexts.refused : screenTexts.failed;
    } finally {
      this.#isStarting = false;
    }
  }

  async stop(): Promise<void> {
    const { call } = this;
    if (!call.state.sharingScreen) return;
    call.send({ kind: "screen_off" });
    call.log("screen_share_off");
    // Set before the awaited work below, so that another stop(), from the track's end or the
    // watch, returns at the top and sends no second "screen_off".
    call.set({ sharingScreen: false, screenLive: false });
    this.#release();
    await call.attempt("screen_fail", () => this.media.showScreen(undefined));
  }

  async #start(): Promise<string | undefined> {
    const { call, link, media } = this;
    const track = await call.step(call.app.program.platform.rtc.captureScreen(), (late) => late?.stop());
    if (!track) return screenTexts.noTrack;
    this.#track = track;
    track.onEnded(() => void this.stop());
    // From here on it shows and can be stopped, however long the offer has to wait for the peer's.
    call.log("screen_share_on", { scope: "screen" });
    call.set({ sharingScreen: true, screenLive: false, screenNote: undefined });
    const isNewLane = media.addVideoLane();
    await media.showScreen(track);
    // A lane that exists already carries the screen without another offer. The peer then learns of
    // the share from "screen_on" alone.
    if (isNewLane) await link.negotiation.propose("screen");
    // The lane may have sent camera frames before, so only growth counts: with a baseline of 900,
    // a reading of 900 is still silence and 901 means live.
    const baseline = await this.#framesEncoded();
    // stop() may have run during the awaits above. It clears #track, and a watch begun now would
    // belong to no share.
    if (this.#track === track) this.#watchFrames(baseline);
    return undefined;
  }

  #watchFrames(baseline: number): void {
    const { call } = this;
    let seconds = 0;
    const watch = call.clock.every(1000, async () => {
      const flows = (await this.#framesEncoded()) > baseline;
      // The share may have ended while the statistics were being read. A tick that arrives late
      // must not announce it or stop a newer one.
      if (this.#watch !== watch) return;
      if (flows) {
        this.#stopWatching();
        call.send({ kind: "screen_on" });
        call.log("screen_live", { after_s: seconds });
        call.set({ screenLive: true });
      } else if (++seconds >= secondsWithoutFrames) {
        call.log("screen_no_frames", { scope: "screen" });
        await this.stop();
        call.set({ screenNote: screenTexts.noFrames });
      }
    });
    this.#watch = watch;
  }

  async #framesEncoded(): Promise<number> {
    return videoFramesEncoded(await this.call.step(this.link.stats()));
  }

  async #answer({ sdp }: MessageOf<"sreoffer">): Promise<void> {
    const { call, link } = this;
    // An offer in the place of the first answer would connect the call without its being answered, or its frames encrypted.
    if (!link.isOpen || call.state.phase === "outgoing") return;
    // Set first, so that a "screen_off" right behind the offer has the last word.
    call.set({ peerSharingScreen: true });
    if (await link.negotiation.answer({ round: "screen" }, sdp)) call.log("screen_in", { role: "answerer" });
  }

  async #answered({ sdp }: MessageOf<"sreanswer">): Promise<void> {
    const { call, link } = this;
    if (!(await link.negotiation.answered({ round: "screen" }, sdp))) return;
    call.log("screen_out", { role: "offerer" });
    // The offer had to wait for another, and has left after the user stopped sharing.
    if (!this.#track) call.send({ kind: "screen_off" });
  }

  #peerShares(on: boolean): void {
    this.call.log(on ? "screen_on" : "screen_off");
    this.call.set({ peerSharingScreen: on });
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
