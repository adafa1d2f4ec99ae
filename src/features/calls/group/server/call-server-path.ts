import { minute } from "#core/durations.ts";
import { Serial } from "#core/serial.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { errorText } from "#platform/log-text.ts";
import type { RtcReport, RtcTrack } from "#platform/rtc.ts";
import {
  type CallServerJoin,
  NotSealed,
  type ServerLink,
  type ServerLinkEvents,
  type ServerTrackKind,
} from "#platform/server-link.ts";
import type { GroupScope } from "../call/group-scope.ts";
import type { Liveness } from "../call/liveness.ts";
import type { ServerPath } from "../call/server-path.ts";
import type { Legs } from "../mesh/legs.ts";
import type { GroupMessageOf, GroupReaders } from "../signalling/group-call-messages.ts";
import { type HeldKey, keyToUse } from "./key-in-force.ts";
import { callKeyholderOf, callServerJoinBlind, callServerRoomFor } from "./server-join.ts";
import { ServerSeats } from "./server-seats.ts";

/** A call with pictures moves to the server at this size, however late others do. */
const latestForVideo = 5;
const holdMs = 30_000;
/** For so long a newcomer may take to come to the server. */
const arrival = 8;
const retryAfter = 2;
/** For so many milliseconds, whoever comes back to the server waits for the relay first. */
const relayMayTake = minute;
/** More than the others make while somebody is away. */
const keysMissed = 1000;
const keyLength = 32;
/** So many members are asked who is in the call. */
const mostAsked = 3;

type Why = "start" | "join" | "peer_on_server" | "reconnect";

/**
 * The way of a large call over the relay's call server. Each member crosses by itself, and is heard directly until the server
 * brings their sound. What reaches it is sealed with a key that one member makes and hands to the others.
 */
export class CallServerPath implements ServerPath {
  #link: ServerLink | undefined;
  #isConnecting = false;
  #isAbandoned = false;
  #triedAt = Number.NEGATIVE_INFINITY;
  /** The computer has slept, or the server couldn't be reached. The call may go on at the user's other device, which would lose its place. */
  #wasAway = false;
  #publishing: ServerLink | undefined;
  /** My sealed microphone is there. */
  #isPublished = false;
  readonly #seats = new ServerSeats();
  /** The latest of each member. */
  readonly #keys = new Map<string, HeldKey>();
  #inForce: HeldKey | undefined;
  #highest = 0;
  #order = 0;
  readonly #keyWork = new Serial();
  readonly #videoWork = new Serial();
  readonly #arrivals = new Map<string, { stop(): void }>();
  readonly #retry;

  constructor(
    private readonly call: GroupScope,
    private readonly legs: Legs,
    private readonly liveness: Liveness,
    private readonly parts: {
      /** The way to everybody there has broken, or is back. */
      wayChanged(): void;
      /** This device comes back after a while without the server. */
      returned(): void;
    },
  ) {
    this.#retry = call.newAlarm();
    call.onEnd(() => this.#close());
  }

  readonly readers: GroupReaders = {
    gsrv_in: (from, message) => this.#announced(from, message),
    gsrv_out: (from) => this.#backToMesh(from),
    gkey: (from, message) => this.#keyIn(from, message),
    here: (_, message) => this.#told(message),
  };

  get isOpen(): boolean {
    return this.#link !== undefined;
  }

  consider(why: "start" | "join" | "reconnect"): void {
    const { video } = this.call.state;
    const offered = this.#threshold;
    if (offered === undefined) return;
    const threshold = video ? Math.min(offered, latestForVideo) : offered;
    if ((this.call.info?.participants.size ?? 0) >= threshold) this.#tryServer(why);
  }

  awoke(): void {
    this.#wasAway = true;
    this.#lost("slept");
  }

  invite(member: string): void {
    const { call, legs } = this;
    if (!this.#link) return;
    call.send({ kind: "gcam", to: member, off: !call.state.cameraOn });
    call.send({ kind: "gsrv_in", to: member, id: this.#link.identity });
    this.#arrivals.get(member)?.stop();
    const alarm = call.newAlarm();
    this.#arrivals.set(member, alarm);
    alarm.set(arrival, () => {
      this.#arrivals.delete(member);
      if (this.#seats.has(member) || !call.info?.participants.has(member)) return;
      call.log("server_peer_mesh");
      void legs.connectTo(member);
    });
  }

  isCrossing(member: string): boolean {
    return this.isOpen && this.#seats.has(member);
  }

  forget(member: string): void {
    this.#arrivals.get(member)?.stop();
    this.#arrivals.delete(member);
    this.#keys.delete(member);
    // The member may stay in the room, and their old key still opens what they send.
    const { audio } = this.#seats.tracksOf(member);
    if (audio && !this.#seats.isShared(member)) audio.enabled = false;
    if (this.#seats.forget(member)) void this.#rosterChanged();
  }

  /** A member is heard over one way at a time. Nobody can silence another by taking their name. */
  directChanged(member: string): void {
    const { audio } = this.#seats.tracksOf(member);
    const state = this.call.state.legs.get(member);
    if (audio) audio.enabled = !state?.up || state.onServer || this.#seats.isShared(member);
  }

  /**
   * One member makes the key for all there. If that were one of the two whom a block keeps apart, the other would hear nobody, so this
   * device goes on without the server. Whoever was blocked before they came has no name there, since nothing of theirs is read, so
   * the others are asked who is in the call.
   */
  blocksChanged(): void {
    const { blocked, otherParticipants } = this.call;
    if (this.#seats.holdsAny(blocked)) this.#abandon("blocked");
    else if (blocked.length > 0 && this.#seats.hasStranger) {
      const known = otherParticipants.filter((member) => !blocked.includes(member));
      for (const to of known.slice(0, mostAsked)) this.call.send({ kind: "probe", to });
    }
  }

  #told({ on = [] }: GroupMessageOf<"here">): void {
    if (this.call.blocked.some((member) => on.includes(member))) this.#abandon("blocked");
  }

  setMuted(muted: boolean): void {
    void this.#attempt("gcall_server_mute_fail", async (link) => link.setMicMuted(muted));
  }

  sendMicrophone(): void {
    const { microphone } = this.call.state;
    if (!this.#isPublished) void this.#publish();
    else if (microphone) void this.#attempt("gcall_server_mic_fail", (link) => link.replaceMic(microphone));
  }

  sendCamera(track: RtcTrack | undefined): void {
    this.#sendVideo("camera", track);
  }

  sendScreen(track: RtcTrack | undefined): void {
    this.#sendVideo("screen", track);
  }

  async stats(): Promise<[string, RtcReport[]][]> {
    const { legs } = this.call.state;
    const there = (await this.#link?.stats().catch(() => [])) ?? [];
    return there.flatMap(([name, reports]) => {
      const heard = this.#seats.membersOf(name).filter((member) => legs.get(member)?.onServer);
      return heard.map((member): [string, RtcReport[]] => [member, reports]);
    });
  }

  async framesEncoded(): Promise<number> {
    return (await this.#link?.videoFramesEncoded().catch(() => 0)) ?? 0;
  }

  /** Nothing when the relay has no call server. */
  get #threshold(): number | undefined {
    return this.call.app.relayChannel?.settings.callServerFrom;
  }

  #tryServer(why: Why): void {
    // The call server goes and comes with the relay. One that was lost just now is tried again anyway.
    const hasJustFailed = this.call.clock.steady() - this.#triedAt < holdMs;
    const isHeld = this.#retry.isSet || (hasJustFailed && why !== "reconnect");
    if (this.#threshold !== undefined && !this.#isAbandoned && !isHeld) void this.#connect(why);
  }

  async #connect(why: Why): Promise<void> {
    const { call } = this;
    if (this.#link || this.#isConnecting || call.isOver) return;
    this.#isConnecting = true;
    const enter = () => (why === "reconnect" ? this.#return() : this.#enter(why));
    await call.attempt("gcall_server_fail", enter, { why });
    this.#isConnecting = false;
    this.#wasAway = !this.#link;
    if (!this.#link) this.#triedAt = call.clock.steady();
  }

  async #return(): Promise<void> {
    const { call, parts } = this;
    if (this.#wasAway) await call.step(call.clock.within(relayMayTake, () => this.#catchUp()));
    await this.#enter("reconnect");
    parts.returned();
  }

  /** Done once the relay answers, and what it had for this device is read. */
  async #catchUp(): Promise<void> {
    const { app } = this.call;
    // A line that has died during a sleep still looks as if it stood.
    app.relayChannel?.probe();
    while (!(await app.relayChannel?.answers())) await app.until(() => app.connection.channelJoined);
    await app.incoming.idle();
  }

  async #enter(why: Why): Promise<void> {
    const { call, legs, liveness } = this;
    const join = await call.step(this.#join(callServerRoomFor(call.state.cid)));
    if (!join) return call.log("server_unavailable", { why });
    const { rtc } = call.app.program.platform;
    const link = await call.step(rtc.openServerLink(join, this.#events()), (late) => void late.close());
    this.#link = link;
    call.anyLegUp = true;
    for (const member of this.#seats.members) {
      // The members in the room get the key, so nobody may be there unseen: whoever only listens has no sound that would show them.
      legs.stateOf(member);
      // The server doesn't tell who has gone before, and everybody would wait for the keys of one who isn't there.
      liveness.arm(member);
    }
    call.send({ kind: "gsrv_in", id: link.identity });
    call.log("server_on", { why, n: call.info?.participants.size ?? 0 });
    await this.#rosterChanged();
    call.app.changed();
  }

  async #join(room: string): Promise<CallServerJoin | undefined> {
    const { log, relay } = this.call.app;
    try {
      const join = await callServerJoinBlind(room, {
        ticketFetch: () => relay.callTicket(),
        mint: (address, ticket, room) => relay.callMint(address, ticket, room),
        legacyJoin: (room) => relay.callServerJoin(room),
        pathNote: (path) => log("gcall", "server_join_path", { path }),
      });
      if (!join) log("gcall", "server_join_none");
      return join;
    } catch (error) {
      log("gcall", "server_join_fail", { err: errorText(error) });
      return undefined;
    }
  }

  #events(): ServerLinkEvents {
    const { call } = this;
    const whileOn =
      <Given extends unknown[]>(hear: (...given: Given) => void) =>
      (...given: Given) => {
        if (!call.isOver) hear(...given);
      };
    return {
      onPeerIn: whileOn((name) => {
        this.#seats.come(name);
        call.clock.after(arrival * 1000, () => this.blocksChanged());
        for (const member of this.#seats.membersOf(name)) this.#cross(member);
      }),
      onPeerOut: whileOn((name) => this.#peerOut(name)),
      onTrack: whileOn((name, kind, track) => this.#trackChanged(name, kind, track)),
      onTrackGone: whileOn((name, kind) => this.#trackChanged(name, kind, undefined)),
      onCut: whileOn((isCut) => this.#cut(isCut)),
      onLost: whileOn((why) => this.#lost(why)),
    };
  }

  /** The keyholder makes a new key whenever somebody comes or goes, so that it opens nothing for those who aren't there. */
  #rosterChanged(): Promise<void> {
    return this.#keyWork.run(async () => {
      const { call } = this;
      const { members } = this.#seats;
      if (!this.#link || (members.length === 0 && !this.#inForce)) return;
      if (this.#keyholder !== call.me) return this.#applyKey();
      const key = randomBytes(keyLength);
      // A member may have used up the numbers. The keyholder's latest key counts whatever its number.
      if (this.#highest >= Number.MAX_SAFE_INTEGER) this.#highest = 0;
      const generation = ++this.#highest;
      this.#keys.set(call.me, { from: call.me, generation, key, order: ++this.#order });
      await this.#applyKey();
      for (const to of this.#seats.members) call.send({ kind: "gkey", to, k: toBase64(key), g: generation });
      call.log("call_key", { gen: generation, to: members.length });
    });
  }

  get #keyholder(): string | undefined {
    return callKeyholderOf([this.call.me, ...this.#seats.members]);
  }

  #keyIn(from: string, { g: generation, k }: GroupMessageOf<"gkey">): void {
    const key = readBase64(k);
    // Whoever isn't on the server has no business with its keys: somebody who has left could set one that they know.
    if (key?.length !== keyLength || generation < 0 || !this.#seats.has(from)) return;
    void this.#keyWork.run(async () => {
      if (!this.#link || !this.#seats.has(from)) return;
      const held = { from, generation, key, order: ++this.#order };
      this.#keys.set(from, held);
      this.#highest = Math.max(this.#highest, generation);
      // The key's maker sends with it from now on, whichever this device sends with.
      await this.#give(held);
      await this.#applyKey();
      this.call.log("call_key_in", { gen: generation });
    });
  }

  async #applyKey(): Promise<void> {
    const next = keyToUse(this.#inForce, this.#keys.values(), this.#keyholder);
    if (!next || !(await this.#give(next))) return;
    this.#inForce = next;
    // Not awaited: this takes a while, and newer keys mustn't wait for it.
    void this.#publish();
  }

  #give({ generation, key }: HeldKey): Promise<boolean> {
    return this.#attempt("gcall_server_key_fail", (link) => link.setKey(key, generation));
  }

  /** Nothing of this device reaches the server before it is sealed. */
  async #publish(): Promise<void> {
    const { call } = this;
    const link = this.#link;
    const { microphone, muted } = call.state;
    if (!link || !this.#inForce || !microphone || link === this.#publishing) return;
    this.#publishing = link;
    try {
      await call.step(link.publishMic(microphone, muted));
    } catch (error) {
      if (call.isOver || this.#link !== link) return;
      call.app.log("error", "gcall_server_publish_fail", { err: errorText(error) });
      this.#abandon(error instanceof NotSealed ? "not_sealed" : "publish_failed");
      return;
    }
    if (this.#link !== link) return;
    this.#isPublished = true;
    // Microphone and mute may have been changed while the sound was being sealed.
    if (call.state.microphone !== microphone) this.sendMicrophone();
    this.setMuted(call.state.muted);
    this.sendCamera(call.state.localVideoTrack);
    this.sendScreen(call.screen);
    for (const member of this.#seats.members) this.#cross(member);
  }

  #sendVideo(what: "camera" | "screen", track: RtcTrack | undefined): void {
    if (!this.#isPublished) return;
    const [publish, unpublish, event] =
      what === "camera"
        ? (["publishCamera", "unpublishCamera", "gcall_server_cam_fail"] as const)
        : (["publishScreen", "unpublishScreen", "gcall_server_screen_fail"] as const);
    void this.#videoWork.run(() =>
      this.#attempt(event, async (link) => {
        await link[unpublish]();
        if (track && !this.call.isOver) await link[publish](track);
      }),
    );
  }

  #trackChanged(name: string, kind: ServerTrackKind, track: RtcTrack | undefined): void {
    this.#seats.setTrack(name, kind, track);
    // Heard once its member has said that this is their name.
    if (track && kind === "audio") track.enabled = false;
    for (const member of this.#seats.membersOf(name)) {
      if (kind === "screen") {
        const { screenPeers } = this.call.state;
        if (track) screenPeers.add(member);
        else screenPeers.delete(member);
      }
      if (kind !== "audio") this.#showVideo(member);
      else if (track) this.#cross(member);
    }
  }

  #peerOut(name: string): void {
    this.#seats.go(name);
    for (const member of this.#seats.membersOf(name)) {
      const state = this.call.state.legs.get(member);
      if (state?.up && !state.onServer) continue;
      this.#showVideo(member);
      this.legs.setUp(member, false);
      this.liveness.arm(member);
      this.call.log("server_peer_down");
    }
  }

  /** Moves a member's sound to the server, once it comes from there and this device's own is there too. */
  #cross(member: string): void {
    const { call, legs, liveness } = this;
    if (!this.#link) return;
    const { audio } = this.#seats.tracksOf(member);
    if (!audio) return;
    // Before they can be heard: a recording stops until a newcomer has agreed to it.
    const state = legs.stateOf(member);
    this.directChanged(member);
    if (!this.#isPublished) return;
    if (!state.onServer) {
      const hadMesh = legs.moveToServer(member);
      call.log("leg_crossed", { had_mesh: hadMesh, n: call.state.legs.size });
    } else if (!state.up) {
      legs.setUp(member, true);
      call.log("server_peer_up");
    }
    audio.enabled = true;
    liveness.forget(member);
    this.#showVideo(member);
  }

  #showVideo(member: string): void {
    const state = this.call.state.legs.get(member);
    if (!state?.onServer) return;
    const { camera, screen } = this.#seats.tracksOf(member);
    state.videoTrack = screen ?? camera;
    this.call.app.changed();
  }

  #announced(member: string, { id: name, to }: GroupMessageOf<"gsrv_in">): void {
    const { call, legs } = this;
    this.#arrivals.get(member)?.stop();
    this.#arrivals.delete(member);
    const isNew = this.#seats.announce(member, name);
    call.info?.participants.add(member);
    call.info?.responded.add(member);
    if (!this.#link) {
      this.#tryServer("peer_on_server");
      return;
    }
    legs.stateOf(member);
    call.departed.delete(member);
    if (this.#seats.tracksOf(member).screen) call.state.screenPeers.add(member);
    if (isNew) void this.#rosterChanged();
    // Who comes back to the server has forgotten who is there.
    if (isNew && to === undefined) call.send({ kind: "gsrv_in", to: member, id: this.#link.identity });
    this.#cross(member);
  }

  #backToMesh(member: string): void {
    const wasHere = this.#seats.has(member);
    this.forget(member);
    const state = this.call.state.legs.get(member);
    // Both sides may have gone back by themselves.
    if (!state || this.legs.all.get(member)?.hasConnection) return;
    if (wasHere || state.onServer) this.legs.moveToMesh(member);
  }

  /** Nobody is heard over the server until the way to it is back. */
  #cut(isCut: boolean): void {
    for (const member of this.#seats.members)
      if (!isCut) this.#cross(member);
      else if (this.call.state.legs.get(member)?.onServer) this.legs.setUp(member, false);
    this.parts.wayChanged();
  }

  /** Tries once more, and then goes on without it. */
  #lost(why: string): void {
    const { call, legs } = this;
    if (!this.#link) return;
    call.log("server_lost", { why });
    this.#leaveRoom();
    this.#highest += keysMissed;
    const members = this.#seats.members;
    for (const member of members) {
      const state = call.state.legs.get(member);
      if (!state?.onServer) continue;
      state.videoTrack = undefined;
      legs.setUp(member, false);
    }
    this.#retry.set(retryAfter, async () => {
      this.#triedAt = Number.NEGATIVE_INFINITY;
      await this.#connect("reconnect");
      if (this.#link || call.isOver) return;
      call.log("server_to_mesh", { n: members.length });
      this.#goDirect();
    });
  }

  #abandon(why: string): void {
    if (!this.#link) return;
    this.#isAbandoned = true;
    this.call.log("server_abandoned", { why, n: this.#seats.members.length });
    this.#leaveRoom();
    this.#goDirect();
  }

  /** The others are told first, since they would ignore an offer of somebody whom they have on the server. */
  #goDirect(): void {
    const { call, legs } = this;
    const members = this.#seats.members;
    this.#seats.clear();
    call.send({ kind: "gsrv_out" });
    for (const member of members) {
      const state = call.state.legs.get(member);
      if (state && !legs.all.get(member)?.hasConnection) legs.moveToMesh(member);
    }
  }

  #leaveRoom(): void {
    const link = this.#link;
    this.#link = undefined;
    this.#isPublished = false;
    this.#inForce = undefined;
    this.#keys.clear();
    this.#seats.clearRoom();
    void link?.close();
  }

  #close(): void {
    this.#leaveRoom();
    this.#seats.clear();
  }

  #attempt(event: string, work: (link: ServerLink) => Promise<unknown>): Promise<boolean> {
    const link = this.#link;
    return link ? this.call.attempt(event, () => work(link)) : Promise.resolve(false);
  }
}
