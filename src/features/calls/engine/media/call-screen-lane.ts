import type { RtcTrack } from "#platform/rtc.ts";
import type { ScreenLane } from "../../screen-share.ts";
import type { CallScope } from "../call-scope.ts";
import type { CallLink } from "../connection/call-link.ts";
import { videoFramesEncoded } from "../connection/statistics.ts";
import type { MessageOf, Readers } from "../signalling/call-messages.ts";
import type { CallDeviceLane } from "./call-device-lane.ts";

/** Takes a screen over the call's one lane of video. A voice call gets the lane by an offer of its own. */
export class CallScreenLane implements ScreenLane {
  constructor(
    private readonly call: CallScope,
    private readonly link: CallLink,
    private readonly devices: CallDeviceLane,
  ) {}

  readonly readers: Readers = {
    sreoffer: (message) => this.call.attempt("screen_fail", () => this.#answer(message)),
    sreanswer: (message) => this.call.attempt("screen_fail", () => this.#answered(message)),
    screen_on: () => this.#peerShares(true),
    screen_off: () => this.#peerShares(false),
  };

  get isReady(): boolean {
    return this.call.state.phase === "active";
  }

  async show(screen: RtcTrack | undefined): Promise<void> {
    const isNewLane = screen !== undefined && this.devices.addVideoLane();
    await this.devices.showScreen(screen);
    if (isNewLane) await this.link.negotiation.propose("screen");
  }

  async framesEncoded(): Promise<number> {
    return videoFramesEncoded(await this.link.stats());
  }

  tell(on: boolean): void {
    this.call.send({ kind: on ? "screen_on" : "screen_off" });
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
    if (!call.state.sharingScreen) call.send({ kind: "screen_off" });
  }

  #peerShares(on: boolean): void {
    this.call.log(on ? "screen_on" : "screen_off");
    this.call.set({ peerSharingScreen: on });
  }
}
