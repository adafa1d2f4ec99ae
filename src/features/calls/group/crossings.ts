import type { AppState } from "#core/hall.ts";
import { isMember } from "#records/group.ts";
import type { CallEvents } from "../engine/call-events.ts";
import { shortCallId } from "../engine/signalling/call-id.ts";
import type { GroupCall } from "./call/group-call.ts";
import type { GroupCallEvents } from "./group-call-events.ts";
import {
  type CallNews,
  type GroupCallInfo,
  type KnownCalls,
  longestCall,
  type Started,
  standsBefore,
} from "./known-calls.ts";
import { impoliteToward } from "./mesh/leg-rules.ts";
import type { OwnCall } from "./own-call.ts";
import type { GroupMessageOf } from "./signalling/group-call-messages.ts";
import { isOlderNonce } from "./signalling/session-nonce.ts";

/** Members ring for calls of their groups. When several call at once, all of them find each other in one call. */
export class Crossings {
  constructor(
    private readonly app: AppState,
    private readonly known: KnownCalls,
    private readonly own: OwnCall,
    private readonly events: CallEvents<GroupCallEvents>,
  ) {}

  invited(from: string, invite: GroupMessageOf<"invite">, relayAt?: number): void {
    this.#noteLost(from, invite);
    const { at, by, cid, gid, jn, to, video } = invite;
    const heardAt = relayAt === undefined ? this.known.now : Math.trunc(relayAt / 1000);
    // A call that is older would be forgotten before the user can join it.
    const startedAt = Math.min(heardAt, Math.max(at ?? heardAt, heardAt - longestCall / 2));
    const theirs = { gid, cid, video, of: [from], startedAt, starter: to === undefined ? from : by };
    const { entered: own, live } = this.own;
    const known = this.known.get(gid);
    if (live && this.app.calls.joining.givesWayTo(gid, from))
      this.app.aside("gcall_glare_fail", this.#giveWay(live, theirs));
    else if (own?.state.gid === gid && own.state.cid !== cid) this.#crossed(own, theirs, to !== undefined);
    else if (known && known.cid !== cid && this.#keeps(known, theirs)) this.events.emit("otherRing", cid);
    else {
      const call = known?.cid === cid ? known : this.known.add(theirs);
      if (jn) call.nonces.set(from, jn);
      this.app.log("gcall", "invite_in", { call: shortCallId(cid), video });
    }
  }

  /** Notes that whoever calls the group anew isn't in its call any more: after a crash they may be back before anybody has missed them. */
  #noteLost(from: string, { cid, gid, jn }: GroupMessageOf<"invite">): void {
    const own = this.own.entered;
    const { nonces, participants } = own?.scope.info ?? {};
    if (own?.state.gid !== gid || own.state.cid === cid || !participants?.has(from)) return;
    const known = nonces?.get(from);
    if (jn === undefined || known === undefined || !isOlderNonce(jn, known)) own.left(from);
  }

  /** Whether a call that rings or is being joined here goes before another one of its group. */
  #keeps(known: GroupCallInfo, theirs: CallNews & Started): boolean {
    const isJoined = this.own.live?.state.cid === known.cid;
    return standsBefore(known, theirs) || (isJoined && !standsBefore(theirs, known));
  }

  /** A member rings for another call of the group than that which this device is in. `isAsked` is for this user alone. */
  #crossed(own: GroupCall, theirs: CallNews & Started, isAsked: boolean): void {
    const { cid, of } = theirs;
    const { info, isAlone, me, otherParticipants } = own.scope;
    const [from = ""] = of;
    this.app.log("gcall", "invite_other_call", { call: shortCallId(cid) });
    this.own.crossed();
    this.events.emit("otherRing", cid);
    const mine = info ?? { startedAt: 0, starter: me };
    // Who has called a group that talks already joins those who talk.
    const isLate = isAlone && this.own.startedByMe && (isAsked || impoliteToward(from, me));
    if (standsBefore(theirs, mine) || (isLate && !standsBefore(mine, theirs)))
      this.app.aside("gcall_glare_fail", this.#giveWay(own, theirs));
    // Whoever didn't know of this call is shown the way, by one of those who are in it.
    else if (!isAlone && otherParticipants.every((other) => me < other)) own.ringMember(from);
  }

  async #giveWay({ scope, state }: GroupCall, theirs: CallNews): Promise<void> {
    const { cameraOn, muted } = state;
    const { gid } = theirs;
    const { calls, groups } = this.app;
    scope.log("glare_yield");
    void this.own.leave({ goesOnIn: gid });
    this.known.add(theirs);
    const refusal = await calls.joining.joinOrExplain(gid, { muted, openCamera: cameraOn });
    if (refusal) return calls.moving.fail(refusal);
    this.events.emit("moved", gid);
    // Whom the user has brought into the other one comes along.
    const added = groups.groupOf(state.gid)?.members.filter((one) => !isMember(groups.groupOf(gid), one));
    if (added?.length) await calls.people.addToCallOnlyCall(gid, added);
  }
}
