import type { AppState } from "#core/hall.ts";
import { type Group, isMember } from "#records/group.ts";
import type { Crossings } from "./crossings.ts";
import type { Gossip } from "./gossip.ts";
import { crossing, type GroupCallInfo, type KnownCalls } from "./known-calls.ts";
import type { OwnCall } from "./own-call.ts";
import type { GroupCallKind, GroupCallMessage, GroupMessageOf } from "./signalling/group-call-messages.ts";
import type { GroupSignals } from "./signalling/group-signals.ts";
import { isOlderNonce, nonceMs } from "./signalling/session-nonce.ts";

/** The messages that change which calls are known, or who is in them. */
const aboutCalls: ReadonlySet<GroupCallKind> = new Set(["invite", "decline", "join", "leave", "here"]);

/** Who is in the calls of the groups, by what the members and the user's other devices say. */
export class Hearing {
  constructor(
    private readonly app: AppState,
    private readonly known: KnownCalls,
    private readonly signals: GroupSignals,
    private readonly own: OwnCall,
    private readonly gossip: Gossip,
    private readonly crossings: Crossings,
  ) {}

  /** Takes what a member of the group says about its call. */
  hearMember(from: string, message: GroupCallMessage, relayAt?: number): void {
    const { cid, gid, kind } = message;
    const own = this.own.entered;
    const isMine = own !== undefined && own.state.cid === cid && own.state.gid === gid;
    if (kind === "join" && !this.#joined(from, message)) return;
    if (kind === "invite") this.crossings.invited(from, message, relayAt);
    else if (kind === "decline") this.#declined(from, message);
    else if (kind === "leave") this.#left(from, message);
    else if (isMine) own.read(from, message);
    if (kind === "here") this.gossip.here(from, message);
    if (isMine && kind === "probe")
      this.signals.send(gid, cid, { kind: "here", to: from, on: [...(own.scope.info?.participants ?? [])] });
    if (!aboutCalls.has(kind)) return;
    this.known.keep();
    this.app.changed();
  }

  /** Does here what another device of the user did. */
  hearOwnDevice(message: GroupCallMessage, relayAt?: number): void {
    const { log, relayAccountId: me } = this.app;
    if (!me) return;
    const { cid, gid, kind } = message;
    const own = this.own.live?.state;
    const isMine = own?.cid === cid;
    const isInOther = own?.gid === gid && !isMine;
    if (isInOther || (kind !== "invite" && kind !== "join" && kind !== "leave")) return;
    const known = this.known.get(gid, cid);
    if (kind === "leave") {
      if (known && !isMine) this.known.leave(known, me, message.end);
    } else {
      // The message may have been held up. The call that it tells of doesn't take the place of one that has begun later.
      const other = known ? undefined : this.known.get(gid);
      const began = nonceMs(message.jn ?? "") / 1000;
      if (other && began > 0 && began < other.startedAt - crossing) return;
      const startedAt = relayAt === undefined ? this.known.now : Math.trunc(relayAt / 1000);
      // An invitation `to` one person calls them into a call that goes on already, whoever has begun it.
      const starter = kind === "invite" && message.to === undefined ? me : undefined;
      const call = known ?? this.known.add({ gid, cid, video: message.video, of: [], startedAt, starter });
      call.participants.add(me);
      call.responded.add(me);
      if (message.jn) call.nonces.set(me, message.jn);
      if (kind === "join" && isMine && !this.own.isPast(message.jn)) this.own.handOff();
    }
    this.known.keep();
    log("gcall", "sibling_ctl", { kind });
    this.app.changed();
  }

  /** Takes whoever isn't in the group any more out of its call. */
  groupChanged(group: Group): void {
    const call = this.known.get(group.id);
    const own = this.own.entered;
    if (call) {
      for (const member of call.participants) {
        if (!isMember(group, member)) this.#memberLeft(call, member);
      }
    }
    if (own?.state.gid === group.id) {
      for (const member of own.state.legs.keys()) {
        if (!isMember(group, member)) own.left(member);
      }
    }
  }

  #declined(from: string, { cid, gid }: GroupMessageOf<"decline">): void {
    const call = this.known.get(gid, cid);
    call?.responded.add(from);
    if (!call?.participants.has(from)) call?.declined.add(from);
    this.app.log("gcall", "decline_in");
  }

  /** Gives whether that call is known now. */
  #joined(from: string, { cid, gid, video }: GroupMessageOf<"join">): boolean {
    const known = this.known.get(gid, cid);
    if (!known && this.own.entered?.state.gid === gid) return false;
    const call = known ?? this.known.add({ gid, cid, video, of: [] });
    call.participants.add(from);
    call.responded.add(from);
    call.declined.delete(from);
    call.isDoubtful = false;
    return true;
  }

  #left(from: string, { cid, end, gid, jn }: GroupMessageOf<"leave">): void {
    const call = this.known.get(gid, cid);
    const known = call?.nonces.get(from);
    if (jn !== undefined && known !== undefined && isOlderNonce(jn, known)) {
      this.app.log("gcall", "leave_stale_session");
      return;
    }
    if (call) this.#memberLeft(call, from, end);
  }

  #memberLeft(call: GroupCallInfo, member: string, end = false): void {
    const own = this.own.entered;
    if (own?.scope.info === call) own.left(member);
    else this.known.leave(call, member, end);
  }
}
