import type { AppState } from "#core/hall.ts";
import { groupConversationId } from "#records/group.ts";
import { callCid } from "../engine/signalling/call-id.ts";

/** A call that goes on in a group, as far as this device has heard. */
export interface GroupCallInfo {
  readonly gid: string;
  readonly cid: string;
  readonly video: boolean;
  /** Who is believed to be in it. */
  readonly participants: Set<string>;
  /** Who has begun it, as far as that is known. */
  readonly starter: string | undefined;
  /** Who has answered its ring, with yes or no. */
  readonly responded: Set<string>;
  /** Who has declined its ring, and hasn't come since. */
  readonly declined: Set<string>;
  /** In seconds, by the relay's time. */
  readonly startedAt: number;
  /** The latest session of each member that was heard of. */
  readonly nonces: Map<string, string>;
  /** All who were in it have fallen silent, and nobody has said since that it goes on. Who calls anew is led there if it does. */
  isDoubtful: boolean;
}

/** What is heard of a call at first. */
export interface CallNews extends Pick<GroupCallInfo, "gid" | "cid" | "video"> {
  readonly of: string[];
  readonly starter?: string | undefined;
  readonly startedAt?: number;
}

/** Seconds. */
export const longestCall = 7200;
/** Calls of one group that were begun within so many seconds are meant to be one. */
export const crossing = 10;
/** With the user. */
const most = { server: 128, video: 4, voice: 8 };

/** The running calls of all groups, at most one for each. */
export class KnownCalls {
  readonly #calls = new Map<string, GroupCallInfo>();
  /** Before, and behind the lock, those on the disk are the ones that count. */
  #isRestored = false;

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

  add(news: CallNews): GroupCallInfo {
    const call = this.#put(news);
    this.keep();
    return call;
  }

  #put({ of, starter, startedAt = this.now, ...named }: CallNews): GroupCallInfo {
    const info = {
      ...named,
      starter,
      startedAt,
      participants: new Set(of),
      responded: new Set(of),
      declined: new Set<string>(),
      nonces: new Map<string, string>(),
      isDoubtful: false,
    };
    this.#calls.set(named.gid, info);
    return info;
  }

  /** In seconds, by the relay's time. */
  get now(): number {
    return Math.trunc(this.app.connection.sharedNow / 1000);
  }

  /** How many people a call can hold, the user included. */
  capFor(video: boolean): number {
    return capacityFor(video, this.app.relayChannel?.settings.callServerFrom !== undefined);
  }

  isFull({ participants, video }: GroupCallInfo): boolean {
    const others = [...participants].filter((member) => member !== this.app.relayAccountId);
    return others.length >= this.capFor(video);
  }

  /** Whether a call is so young that another one, begun at the same time, may still take its place. */
  isYoung({ startedAt }: GroupCallInfo): boolean {
    return this.now - startedAt <= crossing;
  }

  /** Takes up the calls that went on when this device was last here. Who is in them is asked once there is a connection. */
  restore(): void {
    const { relayAccountId: me, rows } = this.app;
    for (const { people, ...call } of rows.groupCalls.all.values()) {
      const of = people.filter((one) => one !== me);
      if (of.length > 0 && !this.#calls.has(call.gid)) this.#put({ ...call, of });
    }
    this.#isRestored = rows.isOpen;
    this.keep();
  }

  /** Writes down what has changed. */
  keep(): void {
    if (!this.#isRestored) return;
    const { groupCalls } = this.app.rows;
    const kept = new Set<string>();
    for (const { cid, gid, participants, startedAt, video } of this.#calls.values()) {
      kept.add(groupConversationId(gid));
      groupCalls.set(groupConversationId(gid), { gid, cid, video, startedAt, people: [...participants] });
    }
    for (const chat of [...groupCalls.all.keys()]) if (!kept.has(chat)) groupCalls.delete(chat);
  }

  /** The last one out ends it, and so does whoever knows that there is nobody else. */
  leave(call: GroupCallInfo, member: string, end = false): void {
    call.participants.delete(member);
    call.nonces.delete(member);
    if ((end || call.participants.size === 0) && this.#calls.get(call.gid) === call)
      this.#calls.delete(call.gid);
    this.keep();
  }

  forget(gid: string): void {
    this.#calls.delete(gid);
    this.keep();
  }

  /** For as long as the account is closed. */
  clear(): void {
    this.#isRestored = false;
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
    const age = call ? this.now - call.startedAt : 0;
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

export type Started = Pick<GroupCallInfo, "startedAt" | "starter">;

/** Of calls that were begun at the same time, the one whose starter's id sorts first stands. */
export function standsBefore(one: Started, other: Started): boolean {
  const isCrossing = Math.abs(one.startedAt - other.startedAt) <= crossing;
  return (
    isCrossing && one.starter !== undefined && other.starter !== undefined && one.starter < other.starter
  );
}
