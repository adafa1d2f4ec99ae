import { SerialByName } from "#core/serial.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { logError } from "#platform/log-error.ts";
import type { RtcCandidate, RtcReport, RtcState, RtcTrack } from "#platform/rtc.ts";
import { decodeMediaKey, mediaE2eeAllowed, newMediaKey } from "../../engine/connection/media-e2ee.ts";
import { newCallId } from "../../engine/signalling/call-id.ts";
import { LegState } from "../call/group-call-state.ts";
import type { GroupScope } from "../call/group-scope.ts";
import type { Liveness } from "../call/liveness.ts";
import type { ServerPath } from "../call/server-path.ts";
import type { GroupMessageOf, GroupReaders } from "../signalling/group-call-messages.ts";
import { isOlderNonce, nonceMs } from "../signalling/session-nonce.ts";
import { Leg } from "./leg.ts";
import { impoliteToward, judgeGroupOffer, recoveryDelay, recoveryStep } from "./leg-rules.ts";
import { withSmallVoice } from "./small-voice.ts";

/** Seconds after which a connection that has broken, or doesn't come up, is looked at. */
const patience = { disconnected: 4, opening: 15 };
/** How long the "leave" of a member who has closed the connection is waited for, or their next offer. */
const farewell = 4;

/**
 * The direct connections to the other members. All that is done with one member's happens in turn, and the members don't
 * wait for each other.
 */
export class Legs {
  readonly #legs = new Map<string, Leg>();
  readonly #turns = new SerialByName();

  constructor(
    private readonly call: GroupScope,
    private readonly liveness: Liveness,
    private readonly parts: {
      server(): ServerPath;
      /** A member can be heard soon. */
      reached(member: string): void;
      /** The member has gone without a word, as a window that is closed does. */
      closed(member: string): void;
    },
  ) {
    call.onEnd(() => {
      for (const leg of this.#legs.values()) leg.close();
    });
  }

  readonly readers: GroupReaders = {
    offer: (from, message) => this.#hear(from, () => this.#onOffer(from, message)),
    answer: (from, message) => this.#hear(from, () => this.#onAnswer(from, message)),
    ice: (from, { cands }) => this.#hear(from, () => this.#takeCandidates(from, cands)),
    mk_off: (from) => this.#legs.get(from)?.e2ee?.peerGaveUp(),
  };

  /** The connections that go directly, by the members to whom they lead. */
  get all(): ReadonlyMap<string, Leg> {
    return this.#legs;
  }

  #hear(member: string, work: () => Promise<void>): Promise<void> {
    return this.#run(member, async () => {
      if (!this.call.state.legs.get(member)?.onServer) await work();
    });
  }

  /** Candidates may overtake the offer to which they belong. */
  async #takeCandidates(member: string, candidates: readonly RtcCandidate[]): Promise<void> {
    if (!this.#legs.has(member)) this.liveness.arm(member);
    this.#legOf(member).candidates.take(candidates);
  }

  /** Runs after all that was begun before for this member. Once they have left, nothing is done until they join again. */
  #run(member: string, work: () => Promise<unknown>): Promise<void> {
    return this.#turns.run(member, async () => {
      if (this.call.isOver || this.call.departed.has(member)) return;
      try {
        await work();
      } catch (error) {
        if (!this.call.isOver) logError(this.call.app.log, "gcall_leg_op_fail", error);
      }
    });
  }

  /** Opens a connection to a member, who answers. One that either side has opened by then stays. */
  connectTo(member: string): Promise<void> {
    return this.#run(member, async () => {
      if (!this.#legs.get(member)?.hasConnection) await this.#connect(member);
    });
  }

  /** Begins anew, on this side or on the other. */
  reconnect(member: string): Promise<void> {
    return this.#run(member, async () => {
      this.#renew(member);
      await this.#connect(member);
    });
  }

  /** The member is out of the call, or comes back to it as if they were new. */
  drop(member: string): void {
    const { legs, mutedPeers, cameraOffPeers, cameraOnPeers, screenPeers } = this.call.state;
    this.#close(member);
    legs.delete(member);
    for (const marks of [mutedPeers, cameraOffPeers, cameraOnPeers, screenPeers]) marks.delete(member);
    this.call.app.changed();
  }

  /** The member's sound comes over the call server from now on. Gives whether there was a direct connection. */
  moveToServer(member: string): boolean {
    const hadMesh = this.#legs.get(member)?.hasConnection ?? false;
    this.#close(member);
    const state = this.stateOf(member);
    state.onServer = true;
    state.videoTrack = undefined;
    this.setUp(member, true);
    return hadMesh;
  }

  /** The member has left the call server, or it is gone. Whose id sorts first opens the direct connection. */
  moveToMesh(member: string): void {
    const state = this.stateOf(member);
    state.onServer = false;
    state.videoTrack = undefined;
    this.setUp(member, false);
    if (impoliteToward(this.call.me, member)) void this.reconnect(member);
    else this.liveness.arm(member);
  }

  /** What is shown of the way to a member, direct or not. */
  stateOf(member: string): LegState {
    const { legs } = this.call.state;
    const known = legs.get(member);
    if (known) return known;
    const state = new LegState();
    legs.set(member, state);
    this.parts.reached(member);
    return state;
  }

  setUp(member: string, up: boolean): void {
    const { call } = this;
    const state = this.stateOf(member);
    if (up) call.anyLegUp = true;
    if (state.up === up) return;
    state.up = up;
    state.hasBeenUp ||= up;
    call.log(up ? "leg_up" : "leg_down", { n: call.state.legs.size });
    this.parts.server().directChanged(member);
    call.app.changed();
  }

  /** Of the connections that stand, by member, but for what can't be read. */
  async stats(): Promise<[member: string, RtcReport[]][]> {
    const standing = [...this.#legs].filter(([member]) => this.call.state.legs.get(member)?.up);
    const read = standing.map(
      async ([member, leg]): Promise<[string, RtcReport[]]> => [member, await leg.stats()],
    );
    return (await Promise.all(read)).filter(([, reports]) => reports.length > 0);
  }

  async sendSound(track: RtcTrack | undefined): Promise<void> {
    const sent = [...this.#legs.values()].map((leg) =>
      leg.attempt("gcall_mic_replace_fail", () => leg.sendSound(track)),
    );
    await Promise.all(sent);
  }

  /** Sends the camera or the screen, whichever is on, on every lane. Gives on how many. */
  async sendVideo(): Promise<number> {
    const sent = [...this.#legs.values()].map((leg) =>
      leg.hasConnection
        ? leg.attempt("gcall_cam_replace_fail", () => leg.sendVideo(this.call.videoToSend))
        : false,
    );
    return (await Promise.all(sent)).filter(Boolean).length;
  }

  #legOf(member: string): Leg {
    return this.#legs.get(member) ?? this.#renew(member);
  }

  /** Gives a member a new leg, without moving their tile. */
  #renew(member: string, early: readonly RtcCandidate[] = []): Leg {
    this.#close(member);
    const leg = new Leg(this.call, member);
    leg.candidates.take(early);
    this.#legs.set(member, leg);
    this.stateOf(member);
    return leg;
  }

  #close(member: string): void {
    const leg = this.#legs.get(member);
    this.#legs.delete(member);
    leg?.close();
    const state = this.call.state.legs.get(member);
    if (!leg || !state || state.onServer) return;
    state.videoTrack = undefined;
    state.up = false;
  }

  async #connect(member: string): Promise<void> {
    const { call } = this;
    call.send({ kind: "gcam", to: member, off: !call.state.cameraOn });
    const leg = this.#legOf(member);
    await this.#open(leg, true);
    await this.#addLanes(leg);
    await this.#sendOffer(leg, { fresh: true });
    this.#tellOfScreen();
  }

  /** Says that the user shares their screen, after each new connection: whoever saw it over the call server takes it for ended. */
  #tellOfScreen(): void {
    const { screenLive, sharingScreen } = this.call.state;
    if (sharingScreen && screenLive) this.call.send({ kind: "gscreen_on" });
  }

  async #open(leg: Leg, offerer: boolean): Promise<void> {
    const { calls, program } = this.call.app;
    const servers = await leg.step(calls.iceServers.callIceServers());
    leg.offerer = offerer;
    // Also for when the browser refuses a connection, or the other side's offer.
    this.#scheduleRepair(leg, patience.opening);
    const connection = program.platform.rtc.connect(servers, {
      state: (state) => !leg.isOver && this.#follow(leg, state),
      candidate: (candidate) => !leg.isOver && leg.candidates.found(candidate),
      track: (track) => {
        if (track.kind !== "video" || leg.isOver) return;
        this.stateOf(leg.member).videoTrack = track;
        this.call.app.changed();
      },
      progress: () => {},
    });
    leg.open(connection);
  }

  #addLanes(leg: Leg): Promise<void> {
    const { state, videoToSend } = this.call;
    return leg.addLanes({ sound: state.microphone, video: videoToSend });
  }

  async #sendOffer(leg: Leg, { fresh = false, restart = false }): Promise<void> {
    const { call } = this;
    const { member } = leg;
    if (!leg.e2ee?.runs && !leg.state.e2eeOff && mediaE2eeAllowed(call.app)) leg.mediaKey ??= newMediaKey();
    const sdp = withSmallVoice(await leg.step(leg.connection.offer({ restartIce: restart })));
    const re = newCallId();
    leg.pendingOffer = re;
    leg.candidates.hold();
    const theirs = fresh ? call.info?.nonces.get(member) : undefined;
    leg.send({
      kind: "offer",
      sdp,
      re,
      sn: call.nonce,
      ...(fresh && { fresh }),
      ...(theirs && { jn: theirs }),
      ...(restart && { restart }),
      ...(leg.mediaKey && !leg.e2ee?.runs && { mk: toBase64(leg.mediaKey) }),
    });
    call.log(restart ? "ice_restart_out" : "offer_out", { legs: call.state.legs.size, fresh });
  }

  async #onOffer(member: string, offer: GroupMessageOf<"offer">): Promise<void> {
    const { call } = this;
    const { fresh, jn, re, sdp, sn } = offer;
    // The offer is for another device of the user. That the call goes on there is for that device to say, or any member could end it here.
    if (fresh && jn !== undefined && jn !== call.nonce) return call.log("offer_other_session");
    if (this.#isStaleSession(member, sn)) return call.log("offer_stale_session");
    const before = this.#legs.get(member);
    const action = judgeGroupOffer(before, { fresh, keepsOwn: impoliteToward(call.me, member) });
    if (action === "ignore") return call.log("glare_kept_ours");
    if (action === "replace") call.log(before?.offerPending ? "glare_yield" : "leg_replaced");
    const leg = action === "replace" ? this.#renew(member, before?.candidates.untried) : this.#legOf(member);
    await leg.attempt("gcall_answer_fail", async () => {
      const isNew = !leg.hasConnection;
      if (isNew) await this.#open(leg, false);
      await leg.step(leg.connection.applyRemote(sdp));
      leg.hasRemote = true;
      leg.pendingOffer = undefined;
      if (isNew) await this.#addLanes(leg);
      const key = mediaE2eeAllowed(call.app) ? decodeMediaKey(offer.mk) : undefined;
      const isKeyWanted = key && !leg.e2ee?.runs && !leg.state.e2eeOff;
      leg.candidates.release();
      // Nothing flows before the answer has arrived, so the key may be prepared beside it.
      const [encrypts, answer] = await Promise.all([
        isKeyWanted && leg.e2ee?.start(key),
        leg.step(leg.connection.answer()),
      ]);
      leg.send({
        kind: "answer",
        sdp: withSmallVoice(answer),
        re,
        sn: call.nonce,
        ...(encrypts && { mk: true }),
      });
      if (isNew) this.#tellOfScreen();
      call.info?.participants.add(member);
      call.info?.responded.add(member);
      call.log("answer_out", { legs: call.state.legs.size });
      call.app.changed();
    });
  }

  async #onAnswer(member: string, { mk, re, sdp, sn }: GroupMessageOf<"answer">): Promise<void> {
    const leg = this.#legs.get(member);
    if (!leg?.hasConnection) return;
    // Earlier versions don't say which offer they answer.
    const isExpected = leg.offerPending && (re === undefined || re === leg.pendingOffer);
    if (!isExpected || this.#isStaleSession(member, sn)) return this.call.log("answer_unexpected");
    await leg.attempt("gcall_answer_in_fail", async () => {
      if (mk && leg.mediaKey && leg.e2ee && !leg.e2ee.runs && !leg.state.e2eeOff)
        if (!(await leg.e2ee.start(leg.mediaKey))) leg.e2ee.giveUp("start");
      await leg.step(leg.connection.applyRemote(sdp));
      // However long the first answer has taken, paths are only tried from now on, and each time for longer.
      if (!leg.hasRemote)
        this.#lookAgain(leg, Math.max(patience.opening, recoveryDelay(leg.repairAttempts - 1)));
      leg.hasRemote = true;
      leg.pendingOffer = undefined;
      leg.candidates.release();
    });
  }

  /** Whether a member's session is an old one. A newer one than the known one is remembered. */
  #isStaleSession(member: string, nonce: string | undefined): boolean {
    const nonces = this.call.info?.nonces;
    const known = nonces?.get(member);
    if (nonce === undefined || !nonces || known === nonce) return false;
    if (known !== undefined && (nonceMs(known) === -1 || nonceMs(nonce) === -1)) return false;
    if (known !== undefined && !isOlderNonce(known, nonce)) return true;
    nonces.set(member, nonce);
    return false;
  }

  #follow(leg: Leg, state: RtcState): void {
    const { liveness, parts } = this;
    const { member } = leg;
    if (state !== "new" && state !== "connecting") this.setUp(member, state === "connected");
    if (state === "connected") {
      // They have read the offer or the answer, and the user's device list with it, which would double each further word.
      this.call.app.peerDevices.noteRead(member);
      if (leg.repairAttempts > 0) leg.log("leg_repaired", { attempts: leg.repairAttempts });
      leg.repairAttempts = 0;
      leg.repair.stop();
      // Should this path break, they have as long as ever to come back.
      liveness.forget(member);
      void leg.attempt("gcall_path_fail", () => leg.measurePath());
    }
    // The way to the relay has probably broken too, and the repair needs it.
    if (state === "disconnected") this.call.app.relayChannel?.probe();
    if (parts.server().isCrossing(member)) return;
    if (state === "disconnected") this.#scheduleRepair(leg, patience.disconnected);
    else if (state === "failed") {
      liveness.arm(member);
      this.#scheduleRepair(leg, 0);
    } else if (state === "closed") void this.#awaitFarewell(leg);
  }

  /** They may go on at another device, and the word of that still be on its way over a slow line. */
  async #awaitFarewell(leg: Leg): Promise<void> {
    const { member } = leg;
    this.liveness.arm(member);
    if (await this.call.app.relayChannel?.answers())
      leg.repair.set(farewell, () => this.parts.closed(member));
  }

  #scheduleRepair(leg: Leg, seconds: number): void {
    if (!leg.repair.isSet) this.#lookAgain(leg, seconds);
  }

  #lookAgain(leg: Leg, seconds: number): void {
    leg.repair.set(seconds, () => this.#run(leg.member, () => this.#repair(leg)));
  }

  async #repair(leg: Leg): Promise<void> {
    const { call, liveness, parts } = this;
    const { member } = leg;
    if (leg.isOver || call.state.legs.get(member)?.up) return;
    if (parts.server().isCrossing(member)) return;
    const attempt = leg.repairAttempts++;
    const step = recoveryStep(attempt, leg);
    leg.log("leg_repair", { step, attempt });
    call.app.changed();
    if (step === "giveUp") {
      // Their next words lead to another connection. When that finds no path either, there is none.
      if (call.state.legs.get(member)?.hasBeenUp) call.silent.add(member);
      this.drop(member);
      liveness.arm(member);
      return;
    }
    if (step === "rebuild") {
      const next = this.#renew(member);
      next.repairAttempts = attempt + 1;
      this.#lookAgain(next, recoveryDelay(attempt));
      await this.#connect(member);
      return;
    }
    this.#lookAgain(leg, recoveryDelay(attempt));
    if (step === "iceRestart")
      await leg.attempt("gcall_ice_restart_fail", () => this.#sendOffer(leg, { restart: true }));
  }
}
