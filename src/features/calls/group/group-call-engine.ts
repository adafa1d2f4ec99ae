import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import { type Group, isMember } from "#records/group.ts";
import { CallEvents } from "../engine/call-events.ts";
import type { GroupCall } from "./call/group-call.ts";
import type { GroupCallSession } from "./call/group-call-state.ts";
import type { ShownGroupCall } from "./call/shown-group-call.ts";
import { Crossings } from "./crossings.ts";
import { EndNotice } from "./end-notice.ts";
import { Gossip } from "./gossip.ts";
import type { GroupCallEvents, GroupCallPhase } from "./group-call-events.ts";
import { Hearing } from "./hearing.ts";
import { type GroupCallInfo, KnownCalls } from "./known-calls.ts";
import { type Entering, OwnCall } from "./own-call.ts";
import type { GroupCallMessage } from "./signalling/group-call-messages.ts";
import { GroupSignals } from "./signalling/group-signals.ts";

/** Runs the one group call that a device can be in, and knows which go on in the groups. */
export class GroupCallEngine extends Family {
  readonly #events = new CallEvents<GroupCallEvents>((error) =>
    logError(this.app.log, "call_listener_fail", error),
  );
  readonly #known = new KnownCalls(this.app, ({ cid }) => this.isIn(cid));
  readonly #signals = new GroupSignals(this.app, this.#known);
  readonly #notice = new EndNotice(this.app);
  readonly #own = new OwnCall(this.app, this.#known, this.#signals, this.#events, this.#notice);
  readonly #gossip = new Gossip(this.app, this.#known, this.#signals, (gid) => this.gid === gid);
  readonly #crossings = new Crossings(this.app, this.#known, this.#own, this.#events);
  readonly #hearing = new Hearing(
    this.app,
    this.#known,
    this.#signals,
    this.#own,
    this.#gossip,
    this.#crossings,
  );

  get phase(): GroupCallPhase {
    return this.current ? "active" : "idle";
  }

  /** The call that this device is in. */
  get current(): GroupCallSession | undefined {
    return this.#own.entered?.state;
  }

  /** A call is being started or joined: its microphone is opening. */
  get entering(): boolean {
    return this.live?.scope.isEntering ?? false;
  }

  get shown(): ShownGroupCall | undefined {
    return this.#own.entered?.shown;
  }

  /** The user is in a group call, or about to be. */
  get live(): GroupCall | undefined {
    return this.#own.live;
  }

  /** The user is in this very call, or about to be. */
  isIn(cid: string): boolean {
    return this.live?.state.cid === cid;
  }

  get gid(): string | undefined {
    return this.current?.gid;
  }

  get cid(): string | undefined {
    return this.current?.cid;
  }

  /** Returns a function that removes the listener. */
  follow(listener: Partial<GroupCallEvents>): () => void {
    return this.#events.follow(listener);
  }

  override storeOpened(): void {
    this.#known.restore();
    // The relay may have been joined before.
    this.verifyAllGossip({ force: true });
    this.app.changed();
  }

  /** Asks anew after each connection: much may have happened to the calls that were known. */
  override joined(): void {
    this.#own.entered?.recording.tellAgain();
    this.#own.entered?.server.consider("reconnect");
    this.verifyAllGossip({ force: true });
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

  /** Takes whoever isn't in the group any more out of its call. */
  override groupChanged(group: Group): void {
    if (group.ended || !isMember(group, this.app.relayAccountId)) this.groupForgotten(group.id);
    else this.#hearing.groupChanged(group);
  }

  blocksChanged(): void {
    this.#own.entered?.blocksChanged();
  }

  override groupForgotten(gid: string): void {
    if (this.live?.state.gid === gid) void this.leave();
    this.#known.forget(gid);
  }

  /** Ends the call with the group's chat: without that, nothing of the others' is heard. */
  override chatDeleted({ group }: { group?: Group | undefined }): void {
    if (group) this.groupForgotten(group.id);
  }

  /** Fails when the microphone doesn't open. False when it can't be started, or was left meanwhile. */
  start(gid: string, video = false, how: Entering = {}): Promise<boolean> {
    return this.#own.start(gid, video, how);
  }

  /** Joins the call that goes on in the group. Fails and refuses as `start` does, and also when the call is full or over. */
  join(gid: string, how: Entering = {}): Promise<boolean> {
    return this.#own.join(gid, how);
  }

  /** Done once the others have been told. */
  leave(): Promise<void> {
    return this.#own.leave();
  }

  /** Ends the call here and forgets the others, without a word to anybody. */
  shutdown(): void {
    this.#own.tearDown();
    this.#known.clear();
    this.#gossip.clear();
    this.#notice.clear();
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
    return this.#known.capFor(video);
  }

  isFull(call: GroupCallInfo): boolean {
    return this.#known.isFull(call);
  }

  /** Asks those who are said to be in the group's call, if that hasn't been done lately. */
  verifyGossip(gid: string, how: { force?: boolean } = {}): void {
    this.#gossip.verify(gid, how);
  }

  verifyAllGossip(how: { force?: boolean } = {}): void {
    for (const { gid } of this.#known.all) this.#gossip.verify(gid, how);
  }

  /** Keeps a text that the user reads next, wherever calls are shown. */
  noteForChat(text: string): void {
    this.#notice.note(text);
  }

  get hasEndNotice(): boolean {
    return this.#notice.isThere;
  }

  /** Gives it once, and only while it is news. */
  takeEndNotice(): string | undefined {
    return this.#notice.take();
  }

  /** Whether this member's pictures are shown. */
  peerVideoOn(member: string): boolean {
    const { cameraOffPeers, cameraOnPeers, legs, screenPeers, video } = this.current ?? {};
    if (!legs?.get(member)?.videoTrack) return false;
    const hasCamera = cameraOnPeers?.has(member) || (video && !cameraOffPeers?.has(member));
    return hasCamera || screenPeers?.has(member) || false;
  }

  /** Gives a text for the user when it can't. */
  async setCamera(on: boolean): Promise<string | undefined> {
    const call = this.#own.entered;
    if (!call) return "The camera works once you are on the call.";
    return call.devices.setCamera(on).catch((error) => {
      if (!call.scope.isOver) throw error;
      return undefined;
    });
  }

  /** Reads what another member of the group has said about a call of it. It never waits, since their next letter does. */
  handleCtl(from: string, message: GroupCallMessage, relayAt?: number): void {
    this.#hearing.hearMember(from, message, relayAt);
  }

  /** Does here what another device of the user did. */
  onSiblingCtl(message: GroupCallMessage, relayAt?: number): void {
    this.#hearing.hearOwnDevice(message, relayAt);
  }
}
