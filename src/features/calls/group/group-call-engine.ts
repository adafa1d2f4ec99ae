import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import { type Group, isMember } from "#records/group.ts";
import { CallEvents } from "../engine/call-events.ts";
import type { CallNet } from "../engine/call-session.ts";
import { shortCallId } from "../engine/signalling/call-id.ts";
import { screenTexts } from "../screen-share.ts";
import { GroupCall } from "./call/group-call.ts";
import { type GroupCallSession, GroupCallState } from "./call/group-call-state.ts";
import type { GroupRecorder } from "./call/group-recording.ts";
import type { GroupCallHost } from "./call/group-scope.ts";
import type { ShownGroupCall } from "./call/shown-group-call.ts";
import { Gossip } from "./gossip.ts";
import { capacityFor, type GroupCallInfo, KnownCalls, standsBefore } from "./known-calls.ts";
import { impoliteToward } from "./mesh/leg-rules.ts";
import type { GroupCallKind, GroupCallMessage, GroupMessageOf } from "./signalling/group-call-messages.ts";
import { GroupSignals } from "./signalling/group-signals.ts";
import { isOlderNonce, newGroupCallId, newNonce, nonceMs } from "./signalling/session-nonce.ts";

export type GroupCallPhase = "idle" | "active";

/** What a stay in a call was like, once it is over. */
interface GroupCallRecord {
  readonly gid: string;
  readonly cid: string;
  readonly video: boolean;
  /** This device has begun the call. */
  readonly outgoing: boolean;
  /** Somebody else has answered. */
  readonly answered: boolean;
  readonly durationSec: number;
}

/** What the engine tells the rest of the feature. Its state has changed by then, and nobody is waited for. */
export interface GroupCallEvents {
  phase(phase: GroupCallPhase, call: GroupCallSession): void;
  /** The microphone is open. */
  mediaOpened(): void;
  ended(record: GroupCallRecord): void;
  /** A member rings for a call of the group, in which this device is in another. */
  otherRing(cid: string): void;
  /** The user has called a group in which somebody else's call goes on, and is in that one now. */
  moved(gid: string): void;
}

interface Entering {
  /** As the user had them in the call from which this one comes. */
  readonly muted?: boolean;
  readonly openCamera?: boolean;
}

const noAnswerSeconds = 60;
/** For so long after a call's start its ring may still be going on. */
const ringSeconds = 75;
const noticeMs = 10_000;
/** For so long, others may be on their way from one call of the group to another. */
const moveMs = 5000;

/** After these, other calls are known or others are in them. */
const aboutCalls: ReadonlySet<GroupCallKind> = new Set(["invite", "decline", "join", "leave", "here"]);

const notices = {
  alone: "Everyone left the call",
  noAnswer: "No one joined the call",
  handedOff: "The call continued on your other device",
} as const;

/** Runs the one group call that a device can be in, and knows which go on in the groups. */
export class GroupCallEngine extends Family {
  readonly #events = new CallEvents<GroupCallEvents>((error) =>
    logError(this.app.log, "call_listener_fail", error),
  );
  readonly #known = new KnownCalls(this.app, ({ cid }) => this.#call?.state.cid === cid);
  readonly #signals = new GroupSignals(this.app, this.#known);
  readonly #gossip = new Gossip(this.app, this.#known, this.#signals, (gid) => this.gid === gid);
  readonly #host: GroupCallHost = {
    app: this.app,
    known: this.#known,
    signals: this.#signals,
    leave: (notice) => {
      if (notice) this.noteForChat(notice);
      return this.leave();
    },
    isMoving: () => this.app.clock.steady() - this.#crossedAt < moveMs,
  };
  /** Also while its media are opening. */
  #call: GroupCall | undefined;
  #startedByMe = false;
  /** When the call of this device was last found to be one of several in its group. */
  #crossedAt = Number.NEGATIVE_INFINITY;
  #notice: { readonly text: string; readonly at: number } | undefined;

  get phase(): GroupCallPhase {
    return this.current ? "active" : "idle";
  }

  /** The call that this device is in. */
  get current(): GroupCallSession | undefined {
    return this.entering ? undefined : this.#call?.state;
  }

  /** A call is being started or joined: its microphone is opening. */
  get entering(): boolean {
    return this.#call?.scope.isEntering ?? false;
  }

  get shown(): ShownGroupCall | undefined {
    return this.#entered?.shown;
  }

  /** The user is in a group call, or about to be. */
  get live(): GroupCall | undefined {
    return this.#call;
  }

  /** The user is in this very call, or about to be. */
  isIn(cid: string): boolean {
    return this.#call?.state.cid === cid;
  }

  get gid(): string | undefined {
    return this.current?.gid;
  }

  get cid(): string | undefined {
    return this.current?.cid;
  }

  get worstPeerNet(): { readonly member: string; readonly net: CallNet } | undefined {
    return this.#entered?.net.worstPeerNet;
  }

  /** Somebody else records, or their recording is interrupted. */
  get recordingHeldByOther(): boolean {
    return this.#entered?.recording.recordingHeldByOther ?? false;
  }

  get peerRecording(): boolean {
    return this.#entered?.recording.peerRecording ?? false;
  }

  /** Unlike `live`, only once its microphone is open and the others know of it. */
  get #entered(): GroupCall | undefined {
    return this.entering ? undefined : this.#call;
  }

  /** Returns a function that removes the listener. */
  follow(listener: Partial<GroupCallEvents>): () => void {
    return this.#events.follow(listener);
  }

  override storeOpened(): void {
    this.#known.restore();
    this.app.changed();
  }

  /** Much may have happened to the calls that were known. */
  override joined(): void {
    for (const { gid } of this.#known.all) this.verifyGossip(gid, { force: true });
  }

  /** Nothing of calls shows behind the lock. */
  override storeClosed(): void {
    this.shutdown();
  }

  override stop(): void {
    this.shutdown();
  }

  /** The moment of that name: the others are told, and it is done once that is on its way. */
  override async hangUp(): Promise<void> {
    await this.leave();
  }

  /** Whoever is taken out of the group is out of its call. */
  override groupChanged(group: Group): void {
    const call = this.#known.get(group.id);
    const isOut = group.ended || !isMember(group, this.app.relayAccountId);
    if (this.#call?.state.gid === group.id && isOut) void this.leave();
    if (isOut) this.#known.forget(group.id);
    if (!call || isOut) return;
    for (const member of call.participants) if (!isMember(group, member)) this.#memberLeft(call, member);
    for (const member of this.#entered?.state.legs.keys() ?? [])
      if (this.gid === group.id && !isMember(group, member)) this.#entered?.left(member);
  }

  /** For this device, whoever is blocked has left the call, and so has the user for them, until the block is taken back. */
  blocksChanged(): void {
    const call = this.#entered;
    if (!call) return;
    const { nonce, otherParticipants, parted } = call.scope;
    const { cid, gid, legs } = call.state;
    for (const member of parted) {
      if (this.app.blocks.isBlocked(member)) continue;
      parted.delete(member);
      call.meetAgain(member);
    }
    for (const member of call.scope.blocked) {
      parted.add(member);
      if (!otherParticipants.includes(member) && !legs.has(member)) continue;
      this.#signals.send(gid, cid, { kind: "leave", to: member, jn: nonce }, { lastWord: true });
      call.left(member);
    }
    call.server.blocksChanged();
  }

  override groupForgotten(gid: string): void {
    if (this.#call?.state.gid === gid) void this.leave();
    this.#known.forget(gid);
  }

  /** Without the chat nothing of the others' is heard, so the call can't go on. */
  override chatDeleted({ group }: { group?: Group | undefined }): void {
    if (group) this.groupForgotten(group.id);
  }

  /** Fails when the microphone doesn't open. False when it can't be started, or was left meanwhile. */
  async start(
    gid: string,
    video = false,
    { muted = false, openCamera = video }: Entering = {},
  ): Promise<boolean> {
    const { clock, groups, relayAccountId: me } = this.app;
    const group = groups.groupOf(gid);
    if (!me || !isMember(group, me) || group?.ended) return false;
    if (!this.#isFree || this.#known.get(gid)) return false;
    const call = this.#enter(new GroupCallState(gid, newGroupCallId(), video));
    if (!(await this.#open(call, "start", { muted, openCamera }))) return false;
    // Somebody else may have begun one while the microphone was opening.
    if (this.#known.get(gid)) {
      this.#tearDown();
      return this.join(gid, { muted, openCamera });
    }
    const { cid } = call.state;
    this.#known.add({ gid, cid, video, of: [me], starter: me });
    this.#begin(call, true);
    const ts = Math.trunc(clock.now() / 1000);
    call.scope.send({ kind: "invite", jn: call.scope.nonce, ...(video && { video }), ts }, "call");
    call.scope.log("start", { video });
    this.#settleIn(call, "start");
    return true;
  }

  /** Joins the call that goes on in the group. Fails and refuses as `start` does, and also when the call is full or over. */
  async join(gid: string, { muted = false, openCamera = true }: Entering = {}): Promise<boolean> {
    const { log, relayAccountId: me } = this.app;
    const info = this.#known.get(gid);
    if (!me || !info || !this.#isFree) return false;
    if (this.isFull(info)) {
      log("gcall", "join_refused", { why: "full", n: info.participants.size });
      return false;
    }
    const { cid, video } = info;
    const call = this.#enter(new GroupCallState(gid, cid, video));
    if (!(await this.#open(call, "join", { muted, openCamera: openCamera && video }))) return false;
    if (!this.#known.get(gid, cid)) {
      call.scope.log("join_abandoned");
      const goesOn = await this.#hasSuccessor(info);
      // The user may have given up meanwhile.
      if (call.scope.isOver) return false;
      this.#tearDown();
      return goesOn && this.join(gid, { muted: call.state.muted, openCamera });
    }
    info.participants.add(me);
    info.responded.add(me);
    this.#begin(call, false);
    call.scope.send({ kind: "join", jn: call.scope.nonce });
    if (video && !call.state.cameraOn) call.lane.tell("camera");
    if (muted) call.lane.tell("mute");
    for (const member of call.scope.otherParticipants) call.liveness.arm(member);
    call.scope.log("join", { peers: info.participants.size });
    this.#settleIn(call, "join");
    return true;
  }

  /** Done once the others have been told. `unlogged`: it gives way to another call of the group, and leaves no trace. */
  async leave({ unlogged = false } = {}): Promise<void> {
    const call = this.#call;
    if (!call) return;
    const { info } = call.scope;
    if (call.scope.isEntering) call.scope.log("leave_while_entering");
    else {
      const { nonce, otherParticipants } = call.scope;
      const end = otherParticipants.length === 0;
      const age = this.#known.now - (info?.startedAt ?? 0);
      const ringing = end && age <= ringSeconds;
      call.scope.send({ kind: "leave", ...(end && { end }), ...(ringing && { ringing }), jn: nonce });
      if (info) this.#known.leave(info, call.scope.me);
      call.scope.log("leave");
      if (!end) this.app.clock.after(2000, () => this.verifyGossip(call.state.gid, { force: true }));
    }
    this.#tearDown({ info, unlogged });
    await this.#signals.sent();
  }

  /** Ends the call here and forgets the others, without a word to anybody. */
  shutdown(): void {
    this.#tearDown();
    this.#known.clear();
    this.#gossip.clear();
    this.#notice = undefined;
  }

  /** Rings one more member for this call. Gives whether they are being rung. */
  ringMember(member: string): boolean {
    const scope = this.#entered?.scope;
    if (!scope?.isMember(member) || scope.info?.participants.has(member)) return false;
    const { video } = scope.state;
    const { startedAt: at, starter: by } = scope.info ?? {};
    const ts = Math.trunc(this.app.clock.now() / 1000);
    scope.send(
      { kind: "invite", to: member, rr: true, ...(video && { video }), jn: scope.nonce, ts, by, at },
      "call",
    );
    scope.log("ring_member");
    return true;
  }

  sendDecline(gid: string): void {
    const call = this.#known.get(gid);
    if (!call) return;
    this.#signals.send(gid, call.cid, { kind: "decline" });
    this.app.log("gcall", "decline_out");
  }

  /** The call that goes on in this group. */
  infoFor(gid: string): GroupCallInfo | undefined {
    return this.#known.get(gid);
  }

  /** The known call that rings under this name at the relay; without one, the latest. */
  ringTarget(ringCid?: string): GroupCallInfo | undefined {
    return this.#known.ringTarget(ringCid);
  }

  capFor(video: boolean): number {
    return capacityFor(video, this.app.relayChannel?.settings.callServerFrom !== undefined);
  }

  isFull({ participants, video }: GroupCallInfo): boolean {
    const others = [...participants].filter((member) => member !== this.app.relayAccountId);
    return others.length >= this.capFor(video);
  }

  /** Asks those who are said to be in the group's call, if that hasn't been done lately. */
  verifyGossip(gid: string, how: { force?: boolean } = {}): void {
    this.#gossip.verify(gid, how);
  }

  verifyAllGossip(): void {
    for (const { gid } of this.#known.all) this.#gossip.verify(gid);
  }

  /** Keeps a text that the user reads next, wherever calls are shown. */
  noteForChat(text: string): void {
    this.#notice = { text, at: this.app.clock.now() };
    this.app.changed();
  }

  get hasEndNotice(): boolean {
    return this.#notice !== undefined;
  }

  /** Gives it once, and only while it is news. */
  takeEndNotice(): string | undefined {
    const notice = this.#notice;
    this.#notice = undefined;
    return notice && this.app.clock.now() - notice.at <= noticeMs ? notice.text : undefined;
  }

  /** Whether this member's pictures are shown. */
  peerVideoOn(member: string): boolean {
    const { cameraOffPeers, cameraOnPeers, legs, screenPeers, video } = this.current ?? {};
    if (!legs?.get(member)?.videoTrack) return false;
    const hasCamera = cameraOnPeers?.has(member) || (video && !cameraOffPeers?.has(member));
    return hasCamera || screenPeers?.has(member) || false;
  }

  toggleMute(): void {
    this.#entered?.devices.toggleMute();
  }

  /** Gives a text for the user when it can't, as `startScreenShare` does. */
  async setCamera(on: boolean): Promise<string | undefined> {
    const call = this.#entered;
    if (!call) return "The camera works once you are on the call.";
    return call.devices.setCamera(on).catch((error) => {
      if (!call.scope.isOver) throw error;
      return undefined;
    });
  }

  async flipCamera(): Promise<void> {
    await this.#entered?.devices.switchCamera();
  }

  async startScreenShare(): Promise<string | undefined> {
    return this.#entered ? this.#entered.screen.start() : screenTexts.notConnected;
  }

  async stopScreenShare(): Promise<void> {
    await this.#entered?.screen.stop();
  }

  /** Asks everybody in the call, and starts the recorder if they agree. Gives whether they were asked. */
  requestGroupRecording(recorder: GroupRecorder): boolean {
    return this.#entered?.recording.request(recorder) ?? false;
  }

  respondGroupRecording(allow: boolean, { noExport = false } = {}): void {
    this.#entered?.recording.respond(allow, noExport);
  }

  resumeGroupRecording(): boolean {
    return this.#entered?.recording.resume() ?? false;
  }

  /** The recorder says that it runs, or has stopped. False when it mustn't run. */
  setGroupRecording(on: boolean): boolean {
    return this.#entered?.recording.setGroupRecording(on) ?? false;
  }

  withdrawGroupRecordingConsent(): void {
    this.#entered?.recording.withdraw();
  }

  reportGroupRecordingFailed(why: string): void {
    this.#entered?.recording.reportFailed(why);
  }

  /** Reads what another member of the group has said about a call of it. It never waits, since their next letter does. */
  handleCtl(from: string, message: GroupCallMessage, relayAt?: number): void {
    const { cid, gid, kind } = message;
    const own = this.#entered;
    const isMine = own !== undefined && own.state.cid === cid && own.state.gid === gid;
    if (kind === "invite") this.#invited(from, message, relayAt);
    else if (kind === "here") this.#gossip.here(from, message);
    else if (kind === "decline") this.#declined(from, message);
    else if (kind === "leave") this.#leftBy(from, message);
    else if (kind === "join" && !this.#joinedBy(from, message)) return;
    else if (isMine) own.read(from, message);
    if (isMine && kind === "probe")
      this.#signals.send(gid, cid, { kind: "here", to: from, on: [...(own.scope.info?.participants ?? [])] });
    if (!aboutCalls.has(kind)) return;
    this.#known.keep();
    this.app.changed();
  }

  /** Does here what another device of the user did. */
  onSiblingCtl(message: GroupCallMessage, relayAt?: number): void {
    const { log, relayAccountId: me } = this.app;
    if (!me) return;
    const { cid, gid, kind } = message;
    const isInOther = this.#call?.state.gid === gid && this.#call.state.cid !== cid;
    if (isInOther || (kind !== "invite" && kind !== "join" && kind !== "leave")) return;
    const known = this.#known.get(gid, cid);
    const isMine = this.#call?.state.cid === cid;
    if (kind === "leave") {
      if (known && !isMine) this.#known.leave(known, me, message.end);
    } else {
      const startedAt = relayAt === undefined ? this.#known.now : Math.trunc(relayAt / 1000);
      const starter = kind === "invite" && message.to === undefined ? me : undefined;
      const call = known ?? this.#known.add({ gid, cid, video: message.video, of: [], startedAt, starter });
      call.participants.add(me);
      call.responded.add(me);
      if (message.jn) call.nonces.set(me, message.jn);
      if (kind === "join" && isMine && !this.#isPast(message.jn)) this.#handOff();
    }
    this.#known.keep();
    log("gcall", "sibling_ctl", { kind });
    this.app.changed();
  }

  get #isFree(): boolean {
    return this.app.calls.live === undefined;
  }

  #enter(state: GroupCallState): GroupCall {
    const { clock, relayAccountId: me = "" } = this.app;
    // The others would ignore a session that began before that of the user's other device, whose clock may be ahead.
    const before = nonceMs(this.#known.get(state.gid, state.cid)?.nonces.get(me) ?? "");
    this.#call = new GroupCall(this.#host, state, newNonce(Math.max(clock.now(), before + 1)));
    this.#notice = undefined;
    this.app.media.playback.stopAll();
    this.app.changed();
    return this.#call;
  }

  /** Gives whether the call is still wanted. */
  async #open(call: GroupCall, what: "start" | "join", media: Required<Entering>): Promise<boolean> {
    try {
      await call.devices.open({ muted: media.muted, camera: media.openCamera });
      if (media.openCamera && !call.state.cameraOn) call.scope.log("cam_open_at_join_failed");
      this.#events.emit("mediaOpened");
      return true;
    } catch (error) {
      if (call.scope.isOver) {
        call.scope.log(`${what}_abandoned`);
        return false;
      }
      call.scope.log(`${what}_failed`, { err: errorText(error) });
      this.#tearDown();
      throw error;
    }
  }

  #begin(call: GroupCall, startedByMe: boolean): void {
    this.#startedByMe = startedByMe;
    call.begin();
    // Also for who joins: the user's other device may have called the group, and nobody has answered yet.
    call.scope.clock.after(noAnswerSeconds * 1000, () => this.#noAnswer(call));
    this.#events.emit("phase", "active", call.state);
  }

  #settleIn(call: GroupCall, why: "start" | "join"): void {
    this.#known.keep();
    call.recording.followPolicy();
    call.server.consider(why);
    this.app.changed();
  }

  /** Names this stay in the call, or an earlier one on another device, whose copy came late. */
  #isPast(nonce: string | undefined): boolean {
    const own = this.#call?.scope.nonce;
    return nonce !== undefined && own !== undefined && (nonce === own || isOlderNonce(nonce, own));
  }

  /** The call goes on without this device, on another one of the user. The others keep the account in it. */
  #handOff(): void {
    if (!this.#call) return;
    this.#call.scope.log("handed_off", { why: "sibling_join" });
    this.#tearDown();
    this.noteForChat(notices.handedOff);
  }

  /** The last one out has forgotten the call by now, but not who was in it. */
  #tearDown({ info = this.#call?.scope.info, unlogged = false } = {}): void {
    const call = this.#call;
    if (!call) return;
    const { scope, state } = call;
    const { cid, clock, gid, video } = state;
    const { isEntering, me } = scope;
    const answered = [...(info?.responded ?? [])].some((member) => member !== me);
    this.#call = undefined;
    scope.end();
    const durationSec = clock.elapsedSeconds(this.app.clock.now());
    if (!isEntering && !unlogged)
      this.#events.emit("ended", { gid, cid, video, outgoing: this.#startedByMe, answered, durationSec });
    this.#events.emit("phase", "idle", state);
    this.app.changed();
  }

  #noAnswer({ scope, state }: GroupCall): void {
    const someoneAnswered = [...(scope.info?.responded ?? [])].some((member) => member !== scope.me);
    if (!someoneAnswered && state.legs.size === 0) scope.leaveIfAlone("no_answer", notices.noAnswer);
  }

  #invited(from: string, invite: GroupMessageOf<"invite">, relayAt?: number): void {
    this.#noteLost(from, invite);
    const { at, by, cid, gid, jn, to, video } = invite;
    const heardAt = relayAt === undefined ? this.#known.now : Math.trunc(relayAt / 1000);
    const startedAt = Math.min(at ?? heardAt, heardAt);
    const theirs = { gid, cid, video, of: [from], startedAt, starter: to === undefined ? from : by };
    const own = this.#entered;
    const known = this.#known.get(gid);
    if (own?.state.gid === gid && own.state.cid !== cid) this.#crossed(own, theirs, to !== undefined);
    else if (known && known.cid !== cid && this.#keeps(known, theirs)) this.#events.emit("otherRing", cid);
    else {
      const call = known?.cid === cid ? known : this.#known.add(theirs);
      if (jn) call.nonces.set(from, jn);
      this.app.log("gcall", "invite_in", { call: shortCallId(cid), video });
    }
  }

  /** Whether a call that rings or is being joined here goes before another one of its group. */
  #keeps(known: GroupCallInfo, theirs: Parameters<typeof standsBefore>[0]): boolean {
    return standsBefore(known, theirs) || (this.isIn(known.cid) && !standsBefore(theirs, known));
  }

  /** A member rings for another call of the group than that which this device is in. `isAsked` is for this user alone. */
  #crossed(own: GroupCall, theirs: Parameters<KnownCalls["add"]>[0], isAsked: boolean): void {
    const { cid, of, startedAt = 0, starter } = theirs;
    const { info, isAlone, me, otherParticipants } = own.scope;
    const [from = ""] = of;
    this.app.log("gcall", "invite_other_call", { call: shortCallId(cid) });
    this.#crossedAt = this.app.clock.steady();
    this.#events.emit("otherRing", cid);
    const [mine, other] = [info ?? { startedAt: 0, starter: me }, { startedAt, starter }];
    // Who has called a group that talks already joins those who talk.
    const isLate = isAlone && this.#startedByMe && (isAsked || impoliteToward(from, me));
    if (standsBefore(other, mine) || (isLate && !standsBefore(mine, other)))
      this.app.aside("gcall_glare_fail", this.#giveWay(own, theirs));
    // Whoever didn't know of this call is shown the way, by one of those who are in it.
    else if (!isAlone && otherParticipants.every((other) => me < other)) this.ringMember(from);
  }

  /** Who calls the group anew isn't in its call any more: after a crash they may be back before anybody has missed them. */
  #noteLost(from: string, { cid, gid, jn }: GroupMessageOf<"invite">): void {
    const own = this.#entered;
    const { nonces, participants } = own?.scope.info ?? {};
    if (own?.state.gid !== gid || own.state.cid === cid || !participants?.has(from)) return;
    const known = nonces?.get(from);
    if (jn === undefined || known === undefined || !isOlderNonce(jn, known)) own.left(from);
  }

  async #giveWay({ scope, state }: GroupCall, theirs: Parameters<KnownCalls["add"]>[0]): Promise<void> {
    const { cameraOn, muted } = state;
    scope.log("glare_yield");
    void this.leave({ unlogged: true });
    this.#known.add(theirs);
    if (await this.join(theirs.gid, { muted, openCamera: cameraOn })) this.#events.emit("moved", theirs.gid);
    else this.noteForChat(notices.alone);
  }

  /** Those who were in a call that has just begun may have moved to another one, of which this device hears in a moment. */
  async #hasSuccessor(call: GroupCallInfo): Promise<boolean> {
    const isKnown = () => this.#known.get(call.gid) !== undefined;
    if (!isKnown() && this.#known.isYoung(call))
      await this.app.clock
        .within(moveMs, (late) => this.app.until(() => isKnown() || late.aborted))
        .catch(() => {});
    return isKnown();
  }

  #declined(from: string, { cid, gid }: GroupMessageOf<"decline">): void {
    this.#known.get(gid, cid)?.responded.add(from);
    this.app.log("gcall", "decline_in");
  }

  /** Gives whether that call is known now. */
  #joinedBy(from: string, { cid, gid, video }: GroupMessageOf<"join">): boolean {
    const known = this.#known.get(gid, cid);
    if (!known && this.gid === gid) return false;
    const call = known ?? this.#known.add({ gid, cid, video, of: [] });
    call.participants.add(from);
    call.responded.add(from);
    return true;
  }

  #leftBy(from: string, { cid, end, gid, jn }: GroupMessageOf<"leave">): void {
    const call = this.#known.get(gid, cid);
    const known = call?.nonces.get(from);
    if (jn !== undefined && known !== undefined && isOlderNonce(jn, known)) {
      this.app.log("gcall", "leave_stale_session");
      return;
    }
    if (call) this.#memberLeft(call, from, end);
  }

  #memberLeft(call: GroupCallInfo, member: string, end = false): void {
    if (this.cid === call.cid) this.#entered?.left(member);
    else this.#known.leave(call, member, end);
  }
}
