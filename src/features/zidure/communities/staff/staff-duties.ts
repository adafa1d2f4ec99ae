import { Family } from "#core/family.ts";
import { JsonObject } from "#core/json-object.ts";
import { Pace } from "#core/pace.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements, wrapsDigest } from "#crypto/zidure/community-statements.ts";
import type { Timer } from "#platform/clock.ts";
import { errorKind } from "#platform/log-text.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { codeOf } from "../keys/member-requests.ts";
import type { MemberKeys } from "../keys/my-marks.ts";

const betweenRounds = 30_000;

/** What a device of the staff does for its community with each refresh, without being asked. */
export class StaffDuties extends Family {
  readonly #pace = new Pace(this.app.clock);
  #rounds: Timer | undefined;

  /** A window may stay open for days with nobody looking at the community, and only its staff can let people in. */
  override storeOpened(): void {
    this.#rounds?.stop();
    this.#rounds = this.app.clock.every(betweenRounds, () => this.#goRound());
    this.#goRound();
  }

  override storeClosed(): void {
    this.#rounds?.stop();
    this.#rounds = undefined;
  }

  override joined(): void {
    this.#goRound();
  }

  /**
   * Makes a new key where one is due, and lets in whoever has paid. "outdated" tells that somebody else has changed the members
   * or the key meanwhile.
   */
  async run(membership: Membership, keys: MemberKeys): Promise<"done" | "outdated"> {
    const { info } = membership;
    const isDue = info.rekey || !membership.keys.has(info.keyEpoch);
    const isOutdated = isDue && (await this.#tryRekey(membership, keys)) === "stale_epoch";
    await this.#letIn(membership, keys);
    return isOutdated ? "outdated" : "done";
  }

  #goRound(): void {
    const { access, communities } = this.app.zidure;
    const { memberships, reading } = communities;
    if (!this.app.connection.channelJoined || access.publicGate) return;
    for (const one of memberships.mine.values())
      if (Membership.isStaff(one)) this.app.aside("community_read_fail", reading.refreshStanding(one.id));
  }

  /** Gives why it failed, if it did. */
  async #tryRekey(membership: Membership, keys: MemberKeys): Promise<string | undefined> {
    try {
      await this.#rekey(membership, keys);
      this.app.log("echo", "v4_community_rekeyed");
      return undefined;
    } catch (error) {
      const why = codeOf(error) ?? errorKind(error);
      this.app.log("echo", "v4_community_rekey_failed", { why });
      return why;
    }
  }

  async #rekey(membership: Membership, keys: MemberKeys): Promise<void> {
    const { reading, requests, staff } = this.app.zidure.communities;
    const { id, info } = membership;
    const members = await staff.fetchList(id, keys, "members");
    const key = communitySeal.newKey();
    const wraps: [member: string, wrapped: string][] = [];
    for (const member of members) {
      await this.#pace.turn();
      const json = new JsonObject(member);
      wraps.push([json.text("member"), b64u(communitySeal.wrap(key, unb64u(json.text("box"))))]);
    }
    const epoch = info.keyEpoch + 1;
    const digest = wrapsDigest(wraps);
    const open = CommunityInfo.isHidden(info) ? undefined : b64u(key);
    const wasUsed = membership.keys.has(epoch);
    await requests.post({
      community: id,
      to: "keys",
      keys,
      text: (caller) =>
        open === undefined
          ? communityStatements.keysMessage(caller, epoch, digest)
          : communityStatements.keysOpenMessage(caller, epoch, digest, open),
      body: {
        epoch,
        wraps: wraps.map(([member, wrapped]) => ({ member, wrapped })),
        ...(open !== undefined && { open }),
      },
    });
    membership.keys.set(epoch, key);
    reading.describe(membership, { ...membership.info, keyEpoch: epoch, rekey: false });
    // The relay went back to an older copy of its files. Members still have their keys of that number, and keep them.
    if (wasUsed) await this.#rekey(membership, keys);
  }

  async #letIn(membership: Membership, keys: MemberKeys): Promise<void> {
    const { staff } = this.app.zidure.communities;
    // Without an answer, they are let in with the next refresh.
    const waiting = await staff.fetchRequests(membership, keys).catch(() => []);
    for (const request of waiting) if (request.state === "paid") await staff.admit(membership, keys, request);
  }
}
