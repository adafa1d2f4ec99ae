import { minute } from "#core/durations.ts";
import type { Alarm } from "../../lifetime.ts";
import type { CallDevices } from "../../live/devices.ts";
import type { CallScope } from "../call-scope.ts";
import type { Negotiation } from "../connection/negotiation.ts";
import type { MessageOf, Readers } from "../signalling/call-messages.ts";
import { wordsLast } from "../signalling/call-signals.ts";
import type { CallDeviceLane } from "./call-device-lane.ts";

/** The peer picks the moment at which a wish for video comes true. After this long it would catch the user unawares. */
const wishLastsMs = minute;

/** Turns a voice call into a video call: one side asks, the other agrees, and only then does a camera open. */
export class VideoUpgrade {
  /** How often the user has agreed without an offer having come for it. */
  #agreed = 0;
  /** When the user last asked for video, or agreed to it. */
  #wishedAt = Number.NEGATIVE_INFINITY;
  readonly #again: Alarm;

  constructor(
    private readonly call: CallScope,
    private readonly negotiation: Negotiation,
    private readonly lane: CallDeviceLane,
    private readonly devices: CallDevices,
  ) {
    this.#again = call.newAlarm();
  }

  readonly readers: Readers = {
    vreq: () => this.#asked(),
    vok: () => this.#replied(true),
    vno: () => this.#replied(false),
    reoffer: (message) => this.call.attempt("upgrade_fail", () => this.#answer(message)),
    reanswer: (message) => this.call.attempt("upgrade_fail", () => this.#answered(message)),
  };

  get #isPossible(): boolean {
    const { phase, video } = this.call.state;
    return phase === "active" && !video;
  }

  requestVideoUpgrade(): void {
    const { call } = this;
    if (!this.#isPossible) return;
    this.#wishedAt = call.clock.steady();
    call.log("vreq_out");
    call.set({ videoAsked: true });
    this.#ask();
  }

  /** By the time that it is said again, the question or its answer may have been lost with the line. */
  #ask(): void {
    this.call.send({ kind: "vreq" });
    this.#again.set(wordsLast / 1000, () => this.call.state.videoAsked && this.#ask());
  }

  respondVideoUpgrade(accept: boolean): void {
    const { call } = this;
    if (!call.state.peerAsksVideo) return;
    this.#agreed = accept ? this.#agreed + 1 : 0;
    if (accept) this.#wishedAt = call.clock.steady();
    call.send({ kind: accept ? "vok" : "vno" });
    call.set({ peerAsksVideo: false });
  }

  #asked(): void {
    const { phase, video } = this.call.state;
    // The peer's side may have connected a moment before this one.
    if (video || (phase !== "active" && phase !== "connecting")) return;
    this.call.log("vreq_in");
    this.call.set({ peerAsksVideo: true });
  }

  async #replied(agreed: boolean): Promise<void> {
    const { call, lane } = this;
    if (!call.state.videoAsked) return;
    call.set({ videoAsked: false });
    if (!agreed) return call.log("vreq_declined");
    await call.attempt("upgrade_fail", async () => {
      lane.addVideoLane();
      await this.negotiation.propose("video");
      await this.#becomeVideo();
    });
  }

  async #answer({ sdp }: MessageOf<"reoffer">): Promise<void> {
    const { call, lane } = this;
    const steps = { before: () => this.#useAgreement(), applied: () => void lane.addVideoLane() };
    if (!(await this.negotiation.answer({ round: "video" }, sdp, steps))) return;
    call.log("upgraded_video", { role: "answerer" });
    await this.#becomeVideo();
  }

  async #answered({ sdp }: MessageOf<"reanswer">): Promise<void> {
    if (await this.negotiation.answered({ round: "video" }, sdp))
      this.call.log("upgraded_video", { role: "offerer" });
  }

  /** Whether an offer of video may be answered. Each needs the user's agreement, or the peer could switch the camera on. */
  #useAgreement(): boolean {
    if (this.#agreed > 0) this.#agreed--;
    // In a call with video, it is an offer that comes again, since its answer was lost.
    else if (!this.call.state.video) {
      this.call.log("reoffer_unasked");
      return false;
    }
    return true;
  }

  /**
   * The camera comes last: the browser may ask the user first, there may be none, and it must never be open in a call that
   * still looks like a voice call.
   */
  async #becomeVideo(): Promise<void> {
    const { call, devices, lane } = this;
    // The call has video already when both have asked at once.
    if (call.state.video) return;
    call.set({ video: true, videoAsked: false, peerAsksVideo: false });
    call.host.events.emit("mediaOpened", call.state);
    const isWished = call.clock.steady() - this.#wishedAt <= wishLastsMs;
    if (isWished) await devices.setCamera(true);
    if (!call.state.cameraOn) lane.tell("camera");
  }
}
