/*
 * Runs the called side from the ring to the answer. `take` must come first, as it keeps the offer
 * that `accept` uses up. What the user or another device may still do depends on the shared phase:
 * while it is "incoming" the call can be accepted, rejected or held for an unlock, and afterwards
 * the same messages mean something else. An alarm ends a ring that nobody takes.
 */
import type { RtcCandidate } from "#platform/rtc.ts";
import type { Alarm } from "../lifetime.ts";
import type { CallDevices } from "../live/devices.ts";
import type { CallScope } from "./call-scope.ts";
import type { CallLink } from "./connection/call-link.ts";
import { decodeMediaKey, mediaE2eeAllowed } from "./connection/media-e2ee.ts";
import type { CallDeviceLane } from "./media/call-device-lane.ts";
import { endedByPeer, openDevices, setUp } from "./set-up.ts";
import { newCallId } from "./signalling/call-id.ts";
import type { MessageOf, Readers } from "./signalling/call-messages.ts";

/** Longer than the minute for which an answer waits for the unlock, and shorter than the caller's patience. */
const unlockHold = 62;

/** The side that is called, on one of its devices. */
export class Callee {
  readonly #ring: Alarm;
  /**
   * Set by `take` and cleared by `accept`, so the same offer can't be answered twice.
   */
  #offer: MessageOf<"offer"> | undefined;

  constructor(
    private readonly call: CallScope,
    private readonly link: CallLink,
    private readonly devices: CallDevices,
    private readonly lane: CallDeviceLane,
  ) {
    this.#ring = call.newAlarm();
  }

  readonly readers: Readers = {
    answered: ({ aid }) => this.#answered(aid),
    end: (message) => (this.#rings ? this.#endedWhileRinging(message) : endedByPeer(this.call, message)),
  };

  /**
   * Turns false as soon as `accept` enters "connecting", which also switches how `end` and
   * `answered` are read.
   */
  get #rings(): boolean {
    return this.call.state.phase === "incoming";
  }

  /** `early` are the candidates that came before the offer. */
  take(offer: MessageOf<"offer">, early: readonly RtcCandidate[], seconds: number): void {
    const { call, link } = this;
    this.#offer = offer;
    link.restarts.peerRestarts = offer.rs;
    // There is no connection yet. The candidates are held until `applyFirst` has applied the
    // offer.
    link.takeCandidates(early);
    if (early.length > 0) call.log("ice_early_applied", { n: early.length });
    link.prepare();
    this.#ringFor(seconds);
  }

  /**
   * Everything before `setUp` runs without a pause, so a second tap finds no offer and returns.
   */
  async accept(): Promise<void> {
    const { call } = this;
    const offer = this.#offer;
    if (!this.#rings || !offer) return;
    this.#offer = undefined;
    this.#ring.stop();
    // `#answered` compares this with the `aid` that the caller names as the winner.
    call.myAid = newCallId().slice(0, 8);
    call.log("accept");
    call.send({ kind: "accepting" });
    call.enter("connecting");
    await setUp(
      call,
      "accept",
      () => this.#answer(offer),
      (refused) => this.#giveUp(refused),
    );
  }

  reject(): void {
    if (!this.#rings) return;
    this.call.send({ kind: "reject" });
    this.call.end("declined", { mine: true });
  }

  /**
   * The phase stays "incoming", so `accept` still works after the unlock. The caller, told of the
   * wait, sets its own alarm to 65 seconds at most.
   */
  holdForUnlock(): void {
    if (!this.#rings) return;
    this.#ringFor(unlockHold);
    this.call.send({ kind: "accepting", wait: "unlock" });
    this.call.log("hold_for_unlock");
  }

  connected(): void {
    this.call.send({ kind: "media_up" });
    this.link.startClock("media_up_sent");
  }

  #ringFor(seconds: number): void {
    this.#ring.set(seconds, () => this.call.end("noAnswer"));
  }

  /**
   * The offer is applied before the lane is attached, and the answer is made after both. A key
   * that is missing, not allowed or unusable doesn't stop the call.
   */
  async #answer(offer: MessageOf<"offer">): Promise<void> {
    const { call, devices, lane, link } = this;
    await openDevices(call, devices);
    await link.open();
    await link.applyFirst(offer.sdp);
    await lane.attach();
    const key = mediaE2eeAllowed(call.app) ? decodeMediaKey(offer.mk) : undefined;
    const encrypts = key !== undefined && (await link.e2ee.start(key));
    const sdp = await call.step(link.connection.answer());
    // `mk` is sent only if encryption has started here, since the caller starts its own on seeing
    // it.
    call.send({ kind: "answer", sdp, rs: true, ...(encrypts && { mk: true }) });
    link.expectConnection();
  }

  /** The user's other devices may still answer. */
  #giveUp(refused: boolean): void {
    // With two own devices the caller hears "accept_fail", with one it hears that the call has
    // failed. While it rings, it counts either as the failure of one device.
    const { call } = this;
    const hasOtherDevices = call.app.devices.ownDevices.length > 1;
    call.send(hasOtherDevices ? { kind: "accept_fail" } : { kind: "end", reason: "failed" });
    call.end("failed", { refused });
  }

  /**
   * While this device rings, any answer elsewhere ends the ring. After accepting, a different
   * `aid` means that another device was faster, and its own means that it has won.
   */
  #answered(aid: string | undefined): void {
    const { call } = this;
    if (this.#rings) call.log("ring_cancelled", { why: "answered_elsewhere" });
    else if (aid !== undefined && aid !== call.myAid) call.log("answer_lost");
    else return;
    call.end("answeredElsewhere");
  }

  /**
   * "glare" is shown as answered elsewhere, and the remaining reasons, such as "hangup", as a
   * missed call.
   */
  #endedWhileRinging({ reason }: MessageOf<"end">): void {
    // The user has declined on another device.
    if (reason === "declined") this.call.end("declined", { mine: true });
    else this.call.end(reason === "glare" ? "answeredElsewhere" : "noAnswer");
  }
}
