import type { AppState } from "#core/hall.ts";
import { callCid } from "../engine/signalling/call-id.ts";

/** A call that goes on in a group, as far as this device has heard. */
export interface GroupCallInfo {
  readonly gid: string;
  readonly cid: string;
  readonly video: boolean;
  /** Who is believed to be in it. */
  readonly participants: Set<string>;
  /** Who has answered its ring, with yes or no. */
  readonly responded: Set<string>;
  /** In seconds. */
  readonly startedAt: number;
  /** The latest session of each member that was heard of. */
  readonly nonces: Map<string, string>;
}

/** Seconds. */
const longestCall = 7200;
/** With the user. */
const most = { server: 128, video: 4, voice: 8 };

/** The running calls of all groups, at most one for each. */
export class KnownCalls {
  readonly #calls = new Map<string, GroupCallInfo>();

  constructor(
    private readonly app: AppState,
    private readonly isMine: (call: GroupCallInfo) => boolean,
  ) {}

  get all(): GroupCallInfo[] {
    return [...this.#calls.values()];
  }

  get(gid: string, cid?: string): GroupCallInfo | undefined {
    this.#prune(gid);
    const call = this.#calls.get(gid);
    return cid === undefined || call?.cid === cid ? call : undefined;
  }

  add(
    call: Pick<GroupCallInfo, "gid" | "cid" | "video"> & { of: string[]; relayAt?: number | undefined },
  ): GroupCallInfo {
    const { of, relayAt = this.app.clock.now(), ...named } = call;
    const info = {
      ...named,
      startedAt: Math.trunc(relayAt / 1000),
      participants: new Set(of),
      responded: new Set(of),
      nonces: new Map<string, string>(),
    };
    this.#calls.set(call.gid, info);
    return info;
  }

  /** The last one out ends it, and so does whoever knows that there is nobody else. */
  leave(call: GroupCallInfo, member: string, end = false): void {
    call.participants.delete(member);
    call.nonces.delete(member);
    if ((end || call.participants.size === 0) && this.#calls.get(call.gid) === call)
      this.#calls.delete(call.gid);
  }

  forget(gid: string): void {
    this.#calls.delete(gid);
  }

  clear(): void {
    this.#calls.clear();
  }

  /** The call that rings under this name at the relay; without one, the latest. */
  ringTarget(ringCid: string | undefined): GroupCallInfo | undefined {
    for (const gid of this.#calls.keys()) this.#prune(gid);
    if (ringCid) return this.all.find(({ cid }) => callCid(cid) === ringCid);
    return this.all.reduce<GroupCallInfo | undefined>(
      (latest, call) => (latest && latest.startedAt >= call.startedAt ? latest : call),
      undefined,
    );
  }

  #prune(gid: string): void {
    const call = this.#calls.get(gid);
    const age = call ? Math.trunc(this.app.clock.now() / 1000) - call.startedAt : 0;
    if (!call || age <= longestCall || this.isMine(call)) return;
    this.#calls.delete(gid);
    this.app.log("gcall", "gossip_pruned", { age_s: age });
  }
}

/** How many people a call can hold. A call server carries more than direct connections. */
export function capacityFor(video: boolean, hasServer: boolean): number {
  if (hasServer) return most.server;
  return video ? most.video : most.voice;
}
