import { seriesKey } from "#records/calls/call-recording.ts";
import type { Conversation } from "#records/conversation.ts";
import { NetWatch } from "../../engine/connection/net-watch.ts";
import type { Alarm } from "../../lifetime.ts";
import { CallDevices } from "../../live/devices.ts";
import type { LiveCall } from "../../live/live-call.ts";
import { ScreenShare } from "../../screen-share.ts";
import { GroupDeviceLane } from "../media/group-device-lane.ts";
import { GroupScreenLane } from "../media/group-screen-lane.ts";
import { Legs } from "../mesh/legs.ts";
import { CallServerPath } from "../server/call-server-path.ts";
import type {
  GroupCallKind,
  GroupCallMessage,
  GroupMessageOf,
  GroupReaders,
} from "../signalling/group-call-messages.ts";
import { isOlderNonce } from "../signalling/session-nonce.ts";
import type { GroupCallState } from "./group-call-state.ts";
import { GroupRecording } from "./group-recording.ts";
import { type GroupCallHost, GroupScope } from "./group-scope.ts";
import { Liveness } from "./liveness.ts";
import { MeshSampling } from "./mesh-sampling.ts";
import type { ServerPath } from "./server-path.ts";
import { type ShownGroupCall, shownGroupCall } from "./shown-group-call.ts";

/** Messages of these kinds count only when they name this account: they may be for one member alone. */
const addressed: ReadonlySet<GroupCallKind> = new Set([
  "offer",
  "answer",
  "ice",
  "gkey",
  "mk_off",
  "grec_req",
  "grec_ok",
  "grec_no",
]);

/** After a longer sleep of the computer, in milliseconds, the others may have taken this device for gone. */
const longestSleep = 30_000;
/** For so long after it has rung, a call waits for somebody to join. */
const noAnswerSeconds = 60;

/** One stay in a group call, put together from its parts. They are thrown away with it, so the next inherits nothing. */
export class GroupCall implements LiveCall {
  readonly scope: GroupScope;
  readonly liveness: Liveness;
  readonly legs: Legs;
  readonly devices: CallDevices;
  readonly lane: GroupDeviceLane;
  readonly screen: ScreenShare;
  readonly net: NetWatch;
  readonly recording: GroupRecording;
  readonly server: ServerPath;
  readonly #sampling: MeshSampling;
  readonly #noAnswer: Alarm;
  readonly #readers: GroupReaders;

  constructor(
    host: GroupCallHost,
    readonly state: GroupCallState,
    nonce: string,
  ) {
    const scope = new GroupScope(host, state, nonce);
    this.scope = scope;
    this.liveness = new Liveness(scope, (member) => this.#lost(member, "peer_gone"));
    this.legs = new Legs(scope, this.liveness, {
      server: () => this.server,
      reached: (member) => this.recording.reached(member),
      closed: (member) => this.#lost(member, "peer_closed"),
    });
    this.lane = new GroupDeviceLane(scope, this.legs, () => this.server);
    this.devices = new CallDevices(scope, this.lane);
    const screenLane = new GroupScreenLane(scope, this.legs, () => this.server);
    this.screen = new ScreenShare(scope, screenLane);
    this.net = new NetWatch(scope, {
      stats: async () => (await Promise.all([this.legs.stats(), this.server.stats()])).flat(),
      // Whoever was cut off tells the whole group, so that those who have lost each other meet again. A poor line has no room for that.
      tell: (q) => {
        if (q !== "poor") return scope.send({ kind: "gnetq", q });
        for (const to of new Set([...scope.otherParticipants, ...scope.silent]))
          scope.send({ kind: "gnetq", to, q });
      },
      changed: () => scope.app.changed(),
    });
    this.recording = new GroupRecording(scope);
    this.server = new CallServerPath(scope, this.legs, this.liveness, {
      wayChanged: () => this.net.judge(),
      returned: () => this.#tellAgain(),
    });
    this.#sampling = new MeshSampling(scope, this.legs);
    this.#noAnswer = scope.newAlarm();
    const parts = [this.legs, this.lane, screenLane, this.recording, this.server];
    const gnetq: GroupReaders["gnetq"] = (from, { q }) => this.net.hear(from, q);
    this.#readers = Object.assign({ gnetq }, ...parts.map((part) => part.readers));
  }

  readonly isTaken = true;

  get shown(): ShownGroupCall {
    return shownGroupCall(this);
  }

  get chat(): Conversation | undefined {
    return this.scope.app.groups.groupConvo(this.state.gid);
  }

  get recordsKey(): string {
    return seriesKey(this.state.gid, this.state.cid);
  }

  end(): Promise<void> {
    return this.scope.host.leave();
  }

  /** The call's media are open, and the others are told next. */
  begin(): void {
    this.scope.isEntering = false;
    for (const member of this.scope.blocked) this.scope.parted.add(member);
    this.state.clock.start(this.scope.clock.now());
    this.state.clock.follow(this.scope.clock, (ms) => {
      if (ms > longestSleep) this.server.awoke();
      this.scope.app.changed();
    });
    this.net.start();
    this.#sampling.start();
    // Also for who joins: the user's other device may have called the group, and nobody has answered yet.
    this.#awaitAnswer();
  }

  /** What another member says about this call. */
  read(from: string, message: GroupCallMessage): void {
    const { scope } = this;
    this.liveness.heard(from);
    if (message.kind === "join") {
      this.#joined(from, message);
      return;
    }
    // A member who had fallen silent was only cut off. They say so, or answer an offer from before.
    const isBack = message.kind === "gnetq" || message.kind === "answer";
    if (isBack && scope.silent.delete(from) && !this.state.legs.get(from)?.up) {
      scope.info?.participants.add(from);
      this.#reach(from);
    }
    const isForMe = message.to === scope.me || (message.to === undefined && !addressed.has(message.kind));
    const reader = this.#readers[message.kind];
    if (isForMe && reader)
      void scope.attempt("gcall_ctl_fail", async () => Reflect.apply(reader, undefined, [from, message]));
  }

  /** A member has said that they leave, or isn't in the group any more. */
  left(member: string): void {
    const { scope } = this;
    const wasIn = this.#remove(member);
    scope.departed.add(member);
    if (scope.otherParticipants.length === 0 && scope.state.legs.size === 0) scope.log("last_out");
    if (wasIn) scope.leaveIfAlone("last_left");
  }

  /** Rings one more member for this call. Gives whether they are being rung. */
  ringMember(member: string): boolean {
    const { scope } = this;
    if (!scope.isMember(member) || scope.info?.participants.has(member)) return false;
    // Nothing is sent to them, so it would only seem to ring.
    if (scope.app.blocks.isBlocked(member)) return false;
    const { video } = this.state;
    const { startedAt: at, starter: by } = scope.info ?? {};
    const ts = Math.trunc(scope.app.clock.now() / 1000);
    scope.send(
      { kind: "invite", to: member, rr: true, ...(video && { video }), jn: scope.nonce, ts, by, at },
      "call",
    );
    scope.log("ring_member");
    this.#awaitAnswer();
    return true;
  }

  /** For this device, whoever is blocked has left the call, and so has the user for them, until the block is taken back. */
  blocksChanged(): void {
    const { scope } = this;
    const { nonce, otherParticipants, parted } = scope;
    const { cid, gid, legs } = this.state;
    for (const member of parted) {
      if (scope.app.blocks.isBlocked(member)) continue;
      parted.delete(member);
      this.#meetAgain(member);
    }
    for (const member of scope.blocked) {
      parted.add(member);
      if (!otherParticipants.includes(member) && !legs.has(member)) continue;
      scope.host.signals.send(gid, cid, { kind: "leave", to: member, jn: nonce }, { lastWord: true });
      this.left(member);
    }
    this.server.blocksChanged();
  }

  /** Whoever took this device for gone has forgotten what it shows and records. */
  #tellAgain(): void {
    this.lane.tell("camera");
    this.lane.tell("mute");
    this.recording.tellAgain();
  }

  #awaitAnswer(): void {
    this.#noAnswer.set(noAnswerSeconds, () => this.scope.leaveIfAlone("no_answer", "No one joined the call"));
  }

  /** A member isn't blocked any more. If they are in the call, the user joins it to them, and they connect. */
  #meetAgain(member: string): void {
    const { scope } = this;
    scope.departed.delete(member);
    scope.send({ kind: "join", to: member, jn: scope.nonce });
  }

  /** Somebody joins, and those who are in the call already connect to them. */
  #joined(member: string, { jn }: GroupMessageOf<"join">): void {
    const { lane, legs, scope } = this;
    const nonces = scope.info?.nonces;
    const known = nonces?.get(member);
    const leg = legs.all.get(member);
    if (jn !== undefined && known !== undefined && isOlderNonce(jn, known)) {
      scope.log("join_stale_session");
      return;
    }
    const isRepeat = jn === undefined ? scope.state.legs.get(member)?.up : jn === known;
    if (isRepeat && leg?.hasConnection) {
      scope.log("join_again", { nonce: jn !== undefined });
      return;
    }
    scope.departed.delete(member);
    if (jn !== undefined) nonces?.set(member, jn);
    if (scope.state.legs.has(member)) {
      scope.log("rejoin", { had_leg: leg !== undefined });
      this.#forget(member);
    }
    if (scope.state.muted) lane.tell("mute");
    this.#reach(member);
  }

  /** Connects to a member: over the call server if this device is there, or else directly. */
  #reach(member: string): void {
    const { legs, server } = this;
    if (server.isOpen) {
      server.invite(member);
      return;
    }
    void legs.connectTo(member);
    server.consider("join");
  }

  /** Nothing was heard of them for long, or their connection was closed. */
  #lost(member: string, why: "peer_gone" | "peer_closed"): void {
    const { scope } = this;
    if (!this.#remove(member)) return;
    if (why === "peer_gone") scope.silent.add(member);
    // Whoever was merely silent may be about to make a new connection.
    scope.log("peer_pruned", { left: scope.info?.participants.size ?? 0 });
    scope.leaveIfAlone(why);
  }

  /** Gives whether they were there. */
  #remove(member: string): boolean {
    const wasIn = this.scope.info?.participants.delete(member) ?? false;
    const hadLeg = this.state.legs.has(member);
    this.scope.info?.nonces.delete(member);
    this.scope.silent.delete(member);
    this.#forget(member);
    return wasIn || hadLeg;
  }

  #forget(member: string): void {
    this.legs.drop(member);
    this.liveness.forget(member);
    this.net.forget(member);
    this.recording.left(member);
    this.server.forget(member);
  }
}
