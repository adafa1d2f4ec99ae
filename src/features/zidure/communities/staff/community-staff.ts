import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObjects } from "#core/json.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { type CommunityCaller, communityStatements } from "#crypto/zidure/community-statements.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { type Answer, readAll } from "../../service/asked.ts";
import { codeOf, type MemberRequests } from "../keys/member-requests.ts";
import type { MemberKeys } from "../keys/my-marks.ts";
import { JoinRequest } from "./join-request.ts";

/** "remove" is a ban, and "admit" lets in whoever has paid. */
export type Decision = "approve" | "decline" | "admit" | "remove" | "unban" | "appoint" | "demote";

export type StaffList = "members" | "requests" | "banned" | "blocked" | "reports";

type Moderating = Parameters<MemberRequests["moderate"]> extends [unknown, ...infer What] ? What : never;
const noMember = "They are not a member any more.";
const noRequest = "That request was answered or taken back meanwhile.";
/** What somebody reads who decides about what isn't so any more. */
const overtaken: Readonly<Record<Decision, string>> = {
  approve: noRequest,
  decline: noRequest,
  admit: noRequest,
  appoint: noMember,
  demote: noMember,
  remove: noMember,
  unban: "They are not banned any more.",
};
const noKey = "The community key is not on this device yet — open the community again.";

/** What the Conductor and co-Conductors decide. Operations give what went wrong, if anything did. */
export class CommunityStaff extends Family {
  readonly #requests = this.untilLock(new Map<string, readonly JoinRequest[]>());

  /** Who waits to be let in, as the last refresh has found them. */
  requestsOf(id: string): readonly JoinRequest[] {
    return this.#requests.get(id) ?? [];
  }

  /** Whether the requests were read. Before that, nobody can tell whether somebody waits. */
  areRequestsKnown(id: string): boolean {
    return this.#requests.has(id);
  }

  /** `box` is that of somebody who is let in. */
  async decide(id: string, member: string, decision: Decision, box?: string): Promise<string | undefined> {
    const { reading, requests } = this.app.zidure.communities;
    const work = async (keys: MemberKeys, membership: Membership) => {
      const attempt = () => this.#decide(membership, keys, member, decision, box);
      try {
        return await attempt();
      } catch (error) {
        if (codeOf(error) !== "stale_epoch") throw error;
        // Another of the staff has made a new key.
        const refusal = await reading.refreshStanding(id, { anew: true });
        return refusal ?? (await attempt());
      }
    };
    const decided = await requests.as("staff", id, work, { gone: overtaken[decision] });
    // Until there is a new key, whoever was banned still has the present one.
    if (!decided && decision === "remove")
      this.app.aside("community_rekey_fail", reading.refreshStanding(id, { anew: true }));
    return decided;
  }

  /** Part of a refresh, which mustn't wait for another one. Who can't be let in now is with the next. */
  async admit(membership: Membership, keys: MemberKeys, { box, member }: JoinRequest): Promise<void> {
    const { requests } = this.app.zidure.communities;
    await requests.attempt(keys, (keys) => this.#decide(membership, keys, member, "admit", box));
  }

  /** Nothing when the list can't be had. */
  async staffList(id: string, kind: StaffList): Promise<Answer[] | undefined> {
    let list: Answer[] | undefined;
    await this.app.zidure.communities.requests.as("staff", id, async (keys) => {
      list = await this.fetchList(id, keys, kind);
      return undefined;
    });
    return list;
  }

  /** What the Conductor has earned, as the service states it. Nothing for anybody else, or when it can't be had. */
  async earnings(id: string): Promise<Answer | undefined> {
    const { requests } = this.app.zidure.communities;
    const text = (caller: CommunityCaller) => communityStatements.staffMessage(caller, "earnings");
    let answer: Answer | undefined;
    await requests.as("conductor", id, async (keys) => {
      answer = await requests.get({ community: id, to: "staff/earnings", keys, text });
      return undefined;
    });
    return answer;
  }

  async fetchList(id: string, keys: MemberKeys, kind: StaffList): Promise<Answer[]> {
    const answer = await this.app.zidure.communities.requests.get({
      community: id,
      to: `staff/${kind}`,
      keys,
      text: (caller) => communityStatements.staffMessage(caller, kind),
    });
    return asObjects(answer.items);
  }

  /** Learns who waits to be let in. Whoever is blocked has to pay or have a code, or the user never hears of them. */
  async fetchRequests(membership: Membership, keys: MemberKeys): Promise<readonly JoinRequest[]> {
    const { requesters } = this.app.zidure.communities;
    const all = readAll(await this.fetchList(membership.id, keys, "requests"), JoinRequest.fromJson);
    const found = all.filter((one) => one.state === "paid" || !requesters.isBlocked(membership.id, one));
    this.#requests.set(membership.id, found);
    this.#count(membership);
    this.app.changed();
    return found;
  }

  /** Keeps somebody from posting for some days, or with 0 for good. They can still read. */
  blockMember(id: string, member: string, days: number): Promise<string | undefined> {
    const until = days > 0 ? String(this.app.connection.toldByRelay + days * day) : undefined;
    return this.#moderate(id, "mute", member, until);
  }

  unblockMember(id: string, member: string): Promise<string | undefined> {
    return this.#moderate(id, "unmute", member);
  }

  async removeReported(id: string, post: string): Promise<string | undefined> {
    const refusal = await this.#moderate(id, "remove", post);
    if (refusal) return refusal;
    const membership = this.app.zidure.communities.memberships.mine.get(id);
    for (const one of membership?.posts ?? []) if (one.id === post) change(one, { removed: true });
    this.app.changed();
    return undefined;
  }

  /** Puts back a post that reports have taken out of view. */
  async restoreReported(id: string, post: string): Promise<string | undefined> {
    const refusal = await this.#moderate(id, "restore", post);
    if (!refusal) await this.app.zidure.communities.reading.refreshCommunity(id, { anew: true });
    return refusal;
  }

  #moderate(id: string, ...what: Moderating): Promise<string | undefined> {
    const { requests } = this.app.zidure.communities;
    const work = async (keys: MemberKeys) => {
      await requests.moderate({ community: id, keys }, ...what);
      return undefined;
    };
    return requests.as("staff", id, work, { gone: noMember });
  }

  async #decide(
    membership: Membership,
    keys: MemberKeys,
    member: string,
    decision: Decision,
    box: string | undefined,
  ): Promise<string | undefined> {
    const { memberships, requests } = this.app.zidure.communities;
    const { id, info } = membership;
    const epoch = info.keyEpoch;
    const letsIn = decision === "approve" || decision === "admit";
    const key = membership.keys.get(epoch);
    if (letsIn && !(key && box)) return noKey;
    const wrapped = letsIn && key && box ? b64u(communitySeal.wrap(key, unb64u(box))) : undefined;
    await requests.post({
      community: id,
      to: "decide",
      keys,
      text: (caller) => communityStatements.decideMessage(caller, decision, member),
      // With the number of the key, or an old one could be taken for the new one.
      body: { op: decision, member, ...(wrapped && { wrapped, epoch }) },
    });
    this.#requests.set(
      id,
      this.requestsOf(id).filter((request) => request.member !== member),
    );
    this.#count(membership);
    this.app.log("echo", "v4_community_decide", { op: decision });
    memberships.keep();
    return undefined;
  }

  #count(membership: Membership): void {
    const waiting = this.requestsOf(membership.id).filter(({ state }) => state === "requested");
    change(membership, { pendingRequests: waiting.length });
  }
}
