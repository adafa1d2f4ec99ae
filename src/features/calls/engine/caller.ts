import { toBase64 } from "#crypto/primitives/encoding.ts";
import type { Alarm } from "../lifetime.ts";
import type { CallDevices } from "../live/devices.ts";
import type { CallScope } from "./call-scope.ts";
import type { CallLink } from "./connection/call-link.ts";
import { mediaE2eeAllowed, newMediaKey } from "./connection/media-e2ee.ts";
import type { CallDeviceLane } from "./media/call-device-lane.ts";
import { ringSeconds } from "./offer-rules.ts";
import { endedByPeer, openDevices, setUp } from "./set-up.ts";
import type { CallMessage, MessageOf, Readers } from "./signalling/call-messages.ts";

/** How long the caller waits, in seconds: for a device that is answering, for one that is being unlocked, and for the rest. */
const patience = { accepting: 30, unlock: 65, otherDevices: 5 };
/** Enough for a full ring, an unlock and an answer. Each "accepting" prolongs the wait, and the microphone is open meanwhile. */
const longestWait = 180;
const soundPolls = 30;

/** The side that places a call. Every device of the callee rings, and the first answer wins. */
export class Caller {
  readonly #ring: Alarm;
  readonly #answering = new Set<string>();
  readonly #failed = new Set<string>();
  /** Of the device whose answer was applied; empty when that named none. */
  #answeredAid: string | undefined;
  #offerSentAt: number | undefined;
  #mediaKey: Uint8Array | undefined;

  constructor(
    private readonly call: CallScope,
    private readonly link: CallLink,
    private readonly devices: CallDevices,
    private readonly lane: CallDeviceLane,
  ) {
    this.#ring = call.newAlarm();
  }

  readonly readers: Readers = {
    accepting: (message) => this.#rings && this.#accepting(message),
    accept_fail: ({ aid }) => this.#rings && this.#calleeDeviceFailed(aid, "accept_fail"),
    reject: () => this.#rings && this.call.end("declined", { tell: "declined" }),
    busy: () => this.#rings && this.call.end("busy", { tell: "busy" }),
    answer: (message) => (this.#rings ? this.#answer(message) : this.#extraAnswer(message)),
    end: (message) => (this.#rings ? this.#endedWhileRinging(message) : endedByPeer(this.call, message)),
    media_up: () => this.link.startClock("media_up"),
  };

  get #rings(): boolean {
    return this.call.state.phase === "outgoing";
  }

  get #secondsSinceOffer(): number {
    const now = this.call.clock.steady();
    return Math.trunc((now - (this.#offerSentAt ?? now)) / 1000);
  }

  place(): Promise<void> {
    const giveUp = (refused: boolean) => this.call.end("failed", { tell: "failed", refused });
    return setUp(this.call, "offer", () => this.#offer(), giveUp);
  }

  /**
   * Whether this comes from another of the peer's devices than the one that has answered. Such a device's answer is read all the same, so
   * that it is told that it came too late.
   */
  isFromOtherDevice({ aid, kind }: CallMessage): boolean {
    return (
      this.#answeredAid !== undefined && aid !== undefined && aid !== this.#answeredAid && kind !== "answer"
    );
  }

  /** The clock starts with the first sound, or when the callee says that it has sound. */
  connected(): void {
    const { call, link } = this;
    let polls = 0;
    const poll = call.clock.every(1000, async () => {
      if (await link.hearsSound()) link.startClock("stats");
      if (call.state.clock.started) return poll.stop();
      if (++polls < soundPolls) return;
      poll.stop();
      call.log("clock_no_inbound_audio");
    });
  }

  async #offer(): Promise<void> {
    const { call, devices, lane, link } = this;
    const { state } = call;
    link.prepare();
    await openDevices(call, devices);
    call.play("ringback");
    await link.open();
    await lane.attach();
    const sdp = await link.makeOffer();
    if (mediaE2eeAllowed(call.app)) this.#mediaKey = newMediaKey();
    this.#offerSentAt = call.clock.steady();
    state.offerTs = Math.trunc(call.clock.now() / 1000);
    const key = this.#mediaKey && { mk: toBase64(this.#mediaKey) };
    const { offerTs: ts, show, video } = state;
    call.send({ kind: "offer", sdp, video, show, ts, rs: true, ...key }, () => call.fail());
    this.#ringFor(ringSeconds);
  }

  #ringFor(seconds: number): void {
    const left = Math.min(seconds, longestWait - this.#secondsSinceOffer);
    this.#ring.set(left, () => this.call.end("noAnswer", { tell: "timeout" }));
  }

  #accepting({ aid, wait }: MessageOf<"accepting">): void {
    const waitingUnlock = wait === "unlock";
    if (aid) this.#answering.add(aid);
    this.#ringFor(waitingUnlock ? patience.unlock : patience.accepting);
    this.call.log("peer_accepting", waitingUnlock ? { unlock: true } : {});
    this.call.set({ peerAccepting: true, waitingUnlock });
  }

  async #answer({ aid = "", mk, rs, sdp }: MessageOf<"answer">): Promise<void> {
    const { call, link } = this;
    if (this.#offerSentAt === undefined) return;
    this.#answeredAid = aid;
    link.restarts.peerRestarts = rs;
    this.#ring.stop();
    call.enter("connecting");
    call.send({ kind: "answered", aid });
    const applied = await call.attempt("call_answer_apply_fail", async () => {
      if (mk && this.#mediaKey && !(await link.e2ee.start(this.#mediaKey))) link.e2ee.giveUp("start");
      await link.applyFirst(sdp);
    });
    if (applied) link.expectConnection();
    else call.fail();
  }

  #extraAnswer({ aid }: MessageOf<"answer">): void {
    const same = aid === this.#answeredAid;
    this.call.log("answer_extra", { phase: this.call.state.phase, same });
    if (aid !== undefined && !same) this.call.send({ kind: "answered", aid: this.#answeredAid ?? "" });
  }

  /** The end is passed on, since the callee's other devices are still ringing. */
  #endedWhileRinging({ aid, reason }: MessageOf<"end">): void {
    if (reason === "failed") this.#calleeDeviceFailed(aid, "end");
    else this.call.end("noAnswer", { tell: reason === "hangup" ? "declined" : "ended" });
  }

  #calleeDeviceFailed(aid: string | undefined, via: "accept_fail" | "end"): void {
    const { call } = this;
    this.#failed.add(aid || "?");
    this.#answering.delete(aid || "?");
    const devices = call.app.peerDevices.peerDevices.get(call.state.peer)?.length || 1;
    const others = Math.max(0, devices - this.#failed.size);
    const left = Math.max(patience.otherDevices, ringSeconds - this.#secondsSinceOffer);
    call.log("peer_accept_failed", { via, others, answering: this.#answering.size, left_s: left });
    if (this.#answering.size > 0) return;
    if (others > 0) {
      this.#ringFor(left);
      call.set({ peerAccepting: false, waitingUnlock: false });
    } else call.fail();
  }
}
