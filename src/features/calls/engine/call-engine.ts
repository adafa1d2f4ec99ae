import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { ShownCall } from "../live/live-call.ts";
import { Call } from "./call.ts";
import { type CallEventMap, CallEvents } from "./call-events.ts";
import type { CallHost, CallScope, Ending } from "./call-scope.ts";
import { type CallEndReason, type CallPhase, type CallSession, CallState } from "./call-session.ts";
import { Callee } from "./callee.ts";
import { Caller } from "./caller.ts";
import { ageOfOffer, judgeOffer, ringSecondsLeft } from "./offer-rules.ts";
import { newCallId, shortCallId } from "./signalling/call-id.ts";
import { type MessageOf, readCallMessage } from "./signalling/call-messages.ts";
import { CallSignals } from "./signalling/call-signals.ts";
import { OtherCalls } from "./signalling/other-calls.ts";

/** How long the end screen shows. Where the user can mend what went wrong, it has a text that takes longer to read. */
const endScreenMs = { usual: 2200, mendable: 7000 };

/** For so long, the word that a call moves may leave. */
export const movePatienceMs = 3000;

/** The log's events for an offer that doesn't ring. */
const refusals = { over: "offer_over", stale: "offer_stale", busy: "busy_reply" } as const;

/** Runs the one call that a device can have at a time. An operation that doesn't fit the moment does nothing. */
export class CallEngine extends Family {
  readonly #events = new CallEvents((error) => logError(this.app.log, "call_listener_fail", error));
  readonly #signals = new CallSignals(this.app);
  readonly #others = new OtherCalls(this.app);
  readonly #host: CallHost = {
    app: this.app,
    events: this.#events,
    signals: this.#signals,
    nextRestartNumber: () => ++this.#restartSeq,
    tearDown: (reason, ending) => this.#tearDown(reason, ending),
  };
  #call: Call | undefined;
  #end: { reason: CallEndReason; refused: boolean; lackedRoom: boolean } | undefined;
  #endScreen: Timer | undefined;
  #restartSeq = 0;

  get phase(): CallPhase {
    return this.current?.phase ?? "idle";
  }

  /** The call of this device, which stays while the end screen shows. */
  get current(): CallSession | undefined {
    return this.#call?.state;
  }

  /** What the screen shows of the call, the end screen included. */
  get shown(): ShownCall | undefined {
    return this.#call?.shown;
  }

  /** A call that is being placed, rings or goes on. */
  get live(): Call | undefined {
    return this.#call?.scope.isOver ? undefined : this.#call;
  }

  get endReason(): CallEndReason | undefined {
    return this.#end?.reason;
  }

  /** The call failed because the user didn't allow the microphone. */
  get cameraRefused(): boolean {
    return this.#end?.refused ?? false;
  }

  /** The call failed because the disk is full: what is said of a call has to be kept before it leaves. */
  get lackedRoom(): boolean {
    return this.#end?.lackedRoom ?? false;
  }

  /** Returns a function that removes the listener. */
  follow(listener: Partial<CallEventMap>): () => void {
    return this.#events.follow(listener);
  }

  override joined(): void {
    this.live?.consent.tellAgain();
  }

  /** Nothing of a call shows behind the lock, not even its end, or one that came while the lock was closing. */
  override storeClosed(): void {
    this.live?.scope.end("noAnswer");
    this.#toIdle();
  }

  /** What rings here does so again in the next window, which tells of it if it was missed. */
  override stop(): void {
    if (this.phase === "incoming") this.live?.scope.end("noAnswer", { unlogged: true });
    this.storeClosed();
  }

  /** Ends the call with its chat: without that, neither side hears the other's messages. */
  override chatDeleted({ contact }: Conversation): void {
    const scope = this.live?.scope;
    if (scope && scope.state.peer === contact.accountId) scope.end("hangup", { mine: true, unlogged: true });
  }

  /** Whoever is blocked isn't talked to any longer, as in a group's call. */
  blocksChanged(account: string): void {
    const { live } = this;
    if (live?.state.peer !== account || !this.app.blocks.blocksEverything(account)) return;
    if (live.isTaken) void live.end();
    else this.endRing();
  }

  get #callee(): Callee | undefined {
    const side = this.live?.side;
    return side instanceof Callee ? side : undefined;
  }

  /** Done once the offer has left, or the call has failed. */
  async startCall(peer: string, video = false): Promise<void> {
    if (this.phase !== "idle" || this.app.calls.live) return;
    this.#turnTo(peer);
    const show = !this.app.settings.callHideMyIdentity;
    const call = new Call(
      this.#host,
      new CallState({ peer, callId: newCallId(), incoming: false, show, video }),
    );
    call.scope.log("start_out", { video });
    this.#begin(call);
    if (call.side instanceof Caller) await call.side.place();
  }

  /** Done once the answer has left, or the call has failed. Without `camera`, a video call begins with this side's turned off. */
  async accept({ camera = true } = {}): Promise<void> {
    if (this.current?.phase !== "incoming") return;
    if (!camera) this.live?.scope.set({ cameraOn: false });
    this.#turnTo(this.current.peer);
    await this.#callee?.accept();
  }

  reject(): void {
    this.#callee?.reject();
  }

  /** The user has declined on another device. The caller isn't told. */
  endRing(): void {
    if (this.phase === "incoming") this.live?.scope.end("declined", { mine: true });
  }

  /** Keeps the call ringing while the user unlocks, and tells the caller so. */
  holdForUnlock(): void {
    this.#callee?.holdForUnlock();
  }

  /**
   * Ends the call, or closes its end screen. This is the moment of the same name as well, so it is done once the peer has
   * been told. What still rings is left to the window that comes next.
   */
  override async hangUp(reopens = false): Promise<void> {
    const { live } = this;
    if (reopens && this.phase === "incoming") return;
    if (!live) this.#toIdle();
    // Background work ends while a call rings that nobody could have taken.
    else if (!this.app.program.platform.rtc.available) live.scope.end("noAnswer");
    else await live.end();
  }

  /** Ends a call that an earlier window was setting up. One that it answered, as `aid`, may go on at another device of the user. */
  giveUp(peer: string, callId: string, aid?: string): void {
    if (aid) this.#signals.send(peer, callId, { kind: "end", reason: "failed", aid });
    else this.#signals.send(peer, callId, { kind: "end", reason: "hangup" }, { endsRing: true });
  }

  /** When all that was said of calls has been handed to the relay's sockets. */
  told(): Promise<void> {
    return this.#signals.sent();
  }

  /** Ends an active call once the relay has taken the word in which group it goes on, however late. Without that, it goes on here. */
  async moveToGroup(gid: string): Promise<boolean> {
    const scope = this.live?.scope;
    if (scope?.state.phase !== "active") return false;
    // The peer may follow that word before its answer comes: then the end screen shows.
    const { moving } = this.app.calls;
    moving.begin(gid);
    const isTold = await scope.sayNow({ kind: "end", reason: "moved", gid }, movePatienceMs);
    if (!isTold || this.current !== scope.state) {
      moving.giveUp(gid);
      return false;
    }
    scope.log("moved_out");
    if (scope.isOver) this.#toIdle();
    else scope.end("hangup", { mine: true });
    return true;
  }

  /** Gives a text for the user when it can't. */
  async toggleVideo(): Promise<string | undefined> {
    const { devices, state } = this.live ?? {};
    const { cameraBusy, cameraOn, video } = state ?? {};
    return video && devices?.hasOpened ? devices.setCamera(!(cameraOn || cameraBusy)) : undefined;
  }

  /** Reads what somebody with a chat here has said about a call. It never waits, since their next letter does. */
  handleCtl(from: string, fields: unknown, relayAt?: number): void {
    const message = readCallMessage(fields);
    if (!message || from === this.app.relayAccountId) return;
    if (message.kind === "offer" && this.#isBlocked(from, message, relayAt)) return;
    this.#events.emit("control", from, message, relayAt);
    const live = this.live;
    if (message.kind === "offer") this.#takeOffer(from, message, relayAt);
    else if (live?.state.peer === from && live.state.callId === message.callId) live.read(message);
    else this.#others.read(from, message);
  }

  /** Whether the caller is blocked, which looks to them as if the user were in another call. */
  #isBlocked(from: string, { callId, video }: MessageOf<"offer">, relayAt: number | undefined): boolean {
    const { blocks, log } = this.app;
    if (!(video ? blocks.blocksVideo(from, relayAt) : blocks.blocksAudio(from, relayAt))) return false;
    this.#signals.send(from, callId, { kind: "busy" });
    log("trust", "call_block_busy", { from: shortId(from), v: video });
    return true;
  }

  /** Judges a late offer again once the clock was checked. If that was set just before, the offer only seemed late. */
  async #judgeAgain(peer: string, offer: MessageOf<"offer">, relayAt: number | undefined): Promise<void> {
    const { connection, storeBoot } = this.app;
    await connection.checkClock();
    if (!connection.isClockDoubtful && storeBoot.isOpen) this.#takeOffer(peer, offer, relayAt);
  }

  #takeOffer(peer: string, offer: MessageOf<"offer">, relayAt: number | undefined): void {
    const { connection, log } = this.app;
    const { callId, show, ts, video } = offer;
    const age = ageOfOffer(connection.relayNow, relayAt, ts);
    // A caller whose clock is minutes behind would have the user told of no missed call.
    const offerTs = relayAt === undefined ? ts : Math.trunc(relayAt / 1000);
    const offered = new CallState({ peer, callId, incoming: true, show, video, offerTs });
    const own = this.live?.scope;
    const call = shortCallId(callId);
    const verdict = judgeOffer(
      {
        peer,
        callId,
        age,
        isOver: this.#others.isOver(peer, callId),
        inGroupCall: this.app.calls.group.live !== undefined,
      },
      own?.state,
    );

    if (verdict === "stale") this.#events.emit("late", offered);
    if (verdict === "stale" && connection.isClockDoubtful) {
      this.app.aside("clock_fail", this.#judgeAgain(peer, offer, relayAt));
    } else if (verdict === "over" || verdict === "stale" || verdict === "busy") {
      if (verdict === "busy") this.#signals.send(peer, callId, { kind: "busy" });
      log("call", refusals[verdict], verdict === "stale" ? { age: age?.seconds, by: age?.by } : { call });
      this.#events.emit("ringOver", verdict, offered);
    } else if (verdict === "glareWon") {
      own?.log("glare_win");
      this.#others.markOver(peer, callId);
    } else if (verdict !== "repeat") {
      if (own) giveWay(own);
      this.#ring(offered, offer, ringSecondsLeft(age));
      // Both people want this call, but it mustn't open more than the user's own attempt had open.
      if (verdict !== "glareLost" || own?.state.muted || (video && !own?.state.cameraOn)) return;
      log("call", "glare_merge", { call });
      void this.app.aside("glare_answer_fail", this.accept());
    }
  }

  #ring(state: CallState, offer: MessageOf<"offer">, seconds: number): void {
    const call = new Call(this.#host, state);
    if (call.side instanceof Callee)
      call.side.take(offer, this.#others.takeParked(state.peer, state.callId), seconds);
    call.scope.log("ring_in");
    this.#begin(call);
    // A listener may have answered or declined it by now.
    if (state.phase === "incoming") call.scope.play("ring");
  }

  #begin(call: Call): void {
    const before = this.phase;
    this.#endScreen?.stop();
    this.#end = undefined;
    this.#call = call;
    this.app.changed();
    this.#events.emit("phase", call.state.phase, before, call.state);
  }

  /** Turns to a peer: talking to somebody accepts their request, as a reply does, and nothing else is heard meanwhile. */
  #turnTo(peer: string): void {
    const { conversations, media, requests } = this.app;
    const chat = conversations.byAccount(peer);
    if (chat) requests.acceptRequest(chat);
    media.playback.stopAll();
  }

  #tearDown(reason: CallEndReason, { mine = false, refused = false, unlogged = false }: Ending): void {
    if (!this.#call) return;
    const { scope, state } = this.#call;
    const { clock, diskRoom, log } = this.app;
    const lackedRoom = reason === "failed" && !refused && diskRoom.isFull;
    const before = state.phase;
    state.phase = "ended";
    state.clock.pause(clock.now());
    this.#end = { reason, refused, lackedRoom };
    this.#others.markOver(state.peer, state.callId);
    log("call", "ended", { reason });

    // There is nothing to tell a user who has hung up or declined, or who is talking on another device.
    const isSilent =
      reason === "answeredElsewhere" || (mine && (state.clock.started || reason === "declined"));
    if (isSilent) this.#call = undefined;
    else {
      const shows = refused || lackedRoom ? endScreenMs.mendable : endScreenMs.usual;
      this.#endScreen = clock.after(shows, () => this.#toIdle());
    }

    scope.play(undefined);
    if (!unlogged) this.#events.emit("ended", state, reason, state.clock.elapsedSeconds(clock.now()));
    this.#events.emit("phase", this.phase, before, state);
    this.app.changed();
  }

  #toIdle(): void {
    const ended = this.current;
    if (!ended) return;
    this.#endScreen?.stop();
    this.#call = undefined;
    this.#end = undefined;
    this.#events.emit("phase", "idle", "ended", ended);
    this.app.changed();
  }
}

/** Ends a call in favour of a newer one with the same peer. */
function giveWay(call: CallScope): void {
  const { callId, phase } = call.state;
  if (phase === "outgoing") {
    call.log("glare_lose");
    call.end("answeredElsewhere", { tell: "glare", unlogged: true });
    return;
  }
  call.app.log("call", "offer_supersedes", { old: shortCallId(callId), phase });
  if (phase === "incoming") call.end("noAnswer", { unlogged: true });
  else call.fail();
}
