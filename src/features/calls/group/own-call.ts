import type { AppState } from "#core/hall.ts";
import { errorText } from "#platform/log-text.ts";
import { isMember } from "#records/group.ts";
import { diskIsFull } from "#ui/attempt.ts";
import type { CallEvents } from "../engine/call-events.ts";
import { GroupCall } from "./call/group-call.ts";
import { GroupCallState } from "./call/group-call-state.ts";
import type { GroupCallHost } from "./call/group-scope.ts";
import type { EndNotice } from "./end-notice.ts";
import type { GroupCallEvents } from "./group-call-events.ts";
import type { GroupCallInfo, KnownCalls } from "./known-calls.ts";
import type { GroupSignals } from "./signalling/group-signals.ts";
import { isOlderNonce, newGroupCallId, newNonce, nonceMs } from "./signalling/session-nonce.ts";

/** How the user comes into a call: as they were in the one from which this one comes. */
export interface Entering {
  readonly muted?: boolean;
  readonly openCamera?: boolean;
}

/** For so long after a call's start its ring may still be going on. */
const ringSeconds = 75;
/** For so long, others may be on their way from one call of the group to another. */
const moveMs = 5000;

/** The one group call that this device is in, and the ways into it and out of it. */
export class OwnCall implements GroupCallHost {
  #call: GroupCall | undefined;
  #startedByMe = false;
  #crossedAt = Number.NEGATIVE_INFINITY;

  constructor(
    readonly app: AppState,
    readonly known: KnownCalls,
    readonly signals: GroupSignals,
    private readonly events: CallEvents<GroupCallEvents>,
    private readonly notice: EndNotice,
  ) {}

  /** The call that the user is in, also while its media are opening. */
  get live(): GroupCall | undefined {
    return this.#call;
  }

  /** Only once its microphone is open and the others know of it. */
  get entered(): GroupCall | undefined {
    return this.#call?.scope.isEntering ? undefined : this.#call;
  }

  get startedByMe(): boolean {
    return this.#startedByMe;
  }

  get isMoving(): boolean {
    return this.app.clock.steady() - this.#crossedAt < moveMs;
  }

  /** This call was found to be one of several in its group. */
  crossed(): void {
    this.#crossedAt = this.app.clock.steady();
  }

  async start(
    gid: string,
    video = false,
    { muted = false, openCamera = video }: Entering = {},
  ): Promise<boolean> {
    const { clock, groups, relayAccountId: me } = this.app;
    const group = groups.groupOf(gid);
    if (!me || !isMember(group, me) || group?.ended) return false;
    const isKnown = () => this.known.get(gid)?.isDoubtful === false;
    if (!this.#isFree || isKnown()) return false;
    const call = this.#enter(new GroupCallState(gid, newGroupCallId(), video));
    if (!(await this.#open(call, "start", { muted, openCamera }))) return false;
    // Somebody else may have begun one while the microphone was opening.
    if (isKnown()) {
      this.tearDown({ goesOnIn: gid });
      return this.join(gid, { muted, openCamera });
    }
    const { cid } = call.state;
    this.known.add({ gid, cid, video, of: [me], starter: me });
    this.#begin(call, true);
    const ts = Math.trunc(clock.now() / 1000);
    const invite = { kind: "invite", jn: call.scope.nonce, ...(video && { video }), ts } as const;
    const unsent = this.#leaving(call, "Could not start the call. Try again.");
    this.signals.send(gid, cid, invite, { isWanted: () => !call.scope.isOver, unsent, wake: "call" });
    call.scope.log("start", { video });
    this.#settleIn(call, "start");
    return true;
  }

  async join(gid: string, { muted = false, openCamera = true }: Entering = {}): Promise<boolean> {
    const { log, relayAccountId: me } = this.app;
    const info = this.known.get(gid);
    if (!me || !info || !this.#isFree) return false;
    if (this.known.isFull(info)) {
      log("gcall", "join_refused", { why: "full", n: info.participants.size });
      return false;
    }
    const { cid, video } = info;
    const call = this.#enter(new GroupCallState(gid, cid, video));
    if (!(await this.#open(call, "join", { muted, openCamera: openCamera && video }))) return false;
    if (!this.known.get(gid, cid)) {
      call.scope.log("join_abandoned");
      const goesOn = await this.#hasSuccessor(info);
      // The user may have given up meanwhile.
      if (call.scope.isOver) return false;
      this.tearDown({ goesOnIn: goesOn ? gid : undefined });
      return goesOn && this.join(gid, { muted: call.state.muted, openCamera });
    }
    info.participants.add(me);
    info.responded.add(me);
    this.#begin(call, false);
    const unsent = this.#leaving(call, "Could not join the call. Try again.");
    this.signals.send(gid, cid, { kind: "join", jn: call.scope.nonce }, { unsent });
    if (video && !call.state.cameraOn) call.lane.tell("camera");
    if (muted) call.lane.tell("mute");
    for (const member of call.scope.otherParticipants) call.liveness.arm(member);
    call.scope.log("join", { peers: info.participants.size });
    this.#settleIn(call, "join");
    return true;
  }

  /** With `goesOnIn`, it gives way to another call of that group, and leaves no trace. */
  async leave({ notice, goesOnIn }: { notice?: string; goesOnIn?: string } = {}): Promise<void> {
    const call = this.#call;
    if (notice) this.notice.note(notice);
    if (!call) return;
    const { info } = call.scope;
    if (call.scope.isEntering) call.scope.log("leave_while_entering");
    else {
      const { nonce, otherParticipants, silent } = call.scope;
      const end = otherParticipants.length === 0 && silent.size === 0;
      const age = this.known.now - (info?.startedAt ?? 0);
      const ringing = end && age <= ringSeconds;
      call.scope.send({ kind: "leave", ...(end && { end }), ...(ringing && { ringing }), jn: nonce });
      if (info) {
        info.isDoubtful = otherParticipants.length === 0;
        for (const member of silent) info.participants.add(member);
        this.known.leave(info, call.scope.me);
      }
      call.scope.log("leave");
      const { calls, clock } = this.app;
      if (!end) clock.after(2000, () => calls.group.verifyGossip(call.state.gid, { force: true }));
    }
    this.tearDown({ info, goesOnIn });
    await this.signals.sent();
  }

  /** The call goes on without this device, on another one of the user. The others keep the account in it. */
  handOff(): void {
    if (!this.#call) return;
    this.#call.scope.log("handed_off", { why: "sibling_join" });
    this.tearDown();
    this.notice.note("The call continued on your other device");
  }

  /** Names this stay in the call, or an earlier one on another device, whose copy came late. */
  isPast(nonce: string | undefined): boolean {
    const own = this.#call?.scope.nonce;
    return nonce !== undefined && own !== undefined && (nonce === own || isOlderNonce(nonce, own));
  }

  /** Ends it here, without a word to the others. The last one out has forgotten the call by now, but not who was in it. */
  tearDown({
    info = this.#call?.scope.info,
    goesOnIn,
  }: {
    info?: GroupCallInfo | undefined;
    goesOnIn?: string | undefined;
  } = {}): void {
    const call = this.#call;
    if (!call) return;
    const { scope, state } = call;
    const { cid, clock, gid, video } = state;
    const { isEntering, me } = scope;
    const answered = [...(info?.responded ?? [])].some(
      (member) => member !== me && !info?.declined.has(member),
    );
    this.#call = undefined;
    if (goesOnIn) this.app.calls.moving.begin(goesOnIn);
    scope.end();
    const durationSec = clock.elapsedSeconds(this.app.clock.now());
    if (!isEntering && !goesOnIn)
      this.events.emit("ended", { gid, cid, video, outgoing: this.#startedByMe, answered, durationSec });
    this.events.emit("phase", "idle", state);
    this.app.changed();
  }

  get #isFree(): boolean {
    return this.app.calls.live === undefined;
  }

  #enter(state: GroupCallState): GroupCall {
    const { connection, relayAccountId: me = "" } = this.app;
    // The others would ignore a session that began before that of the user's other device, whose clock may be ahead.
    const before = nonceMs(this.known.get(state.gid, state.cid)?.nonces.get(me) ?? "");
    this.#call = new GroupCall(this, state, newNonce(Math.max(connection.sharedNow, before + 1)));
    this.notice.clear();
    this.app.media.playback.stopAll();
    this.app.changed();
    return this.#call;
  }

  /** Gives whether the call is still wanted. */
  async #open(call: GroupCall, what: "start" | "join", media: Required<Entering>): Promise<boolean> {
    try {
      await call.devices.open({ muted: media.muted, camera: media.openCamera });
      if (media.openCamera && !call.state.cameraOn) call.scope.log("cam_open_at_join_failed");
      this.events.emit("mediaOpened");
      return true;
    } catch (error) {
      if (call.scope.isOver) {
        call.scope.log(`${what}_abandoned`);
        return false;
      }
      call.scope.log(`${what}_failed`, { err: errorText(error) });
      this.tearDown();
      throw error;
    }
  }

  /** For when nobody can be told that the user is in the call. */
  #leaving(call: GroupCall, notice: string): () => void {
    return () => {
      if (!call.scope.isOver) void this.leave({ notice: this.app.diskRoom.isFull ? diskIsFull : notice });
    };
  }

  #begin(call: GroupCall, startedByMe: boolean): void {
    const { groups, requests } = this.app;
    const chat = groups.groupConvo(call.state.gid);
    // Talking in a stranger's group lets its members in, as a text does.
    if (chat) requests.acceptRequest(chat);
    this.#startedByMe = startedByMe;
    call.begin();
    this.events.emit("phase", "active", call.state);
  }

  #settleIn(call: GroupCall, why: "start" | "join"): void {
    const screen = this.app.calls.moving.arrive(call.state.gid);
    if (screen) call.screen.goOn(screen);
    this.known.keep();
    call.recording.followPolicy();
    call.server.consider(why);
    this.app.changed();
  }

  /**
   * Whether the group has another call by now. Those who were in one that has just begun may have moved there, and this device hears of it
   * in a moment.
   */
  async #hasSuccessor(call: GroupCallInfo): Promise<boolean> {
    const isKnown = () => this.known.get(call.gid) !== undefined;
    if (!isKnown() && this.known.isYoung(call))
      await this.app.clock
        .within(moveMs, (late) => this.app.until(() => isKnown() || late.aborted))
        .catch(() => {});
    return isKnown();
  }
}
