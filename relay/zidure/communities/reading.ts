import { communityStatements } from "#crypto/zidure/community-statements.ts";
import type { Calls, Fields } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import type { Communities } from "./communities.ts";
import type { CommunityRow } from "./community-row.ts";
import { isRefundable } from "./payments.ts";
import { isLapsed, type MemberRow } from "./roster.ts";
import { openKeysOf, postsBy, threadsOf } from "./sealed-posts.ts";

/** What members read, and what anybody may read of an open community. */
export class Reading {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "GET /api/echo/{echo}/sealed": (call) => {
      const { now, roster, zidure } = this.communities;
      const { community, mark, member } = this.communities.ask(
        call,
        { from: call.query, by: "member", may: "anybody" },
        communityStatements.readMessage,
      );
      // A ban holds for each mark that they had, so a device with an earlier one needn't look for the last.
      if (roster.known(community.id, mark)?.state === "removed") throw new Refusal(403, "removed");
      if (!member || member.state === "left") throw new Refusal(403, "not_member");
      const reads = member.state === "active" && !isLapsed(member, community, now);
      // The devices of the staff look after a community every half minute, and need no posts for that.
      const wanted = call.query.get("posts");
      return {
        community: this.communities.describe(community),
        me: this.#standing(member, community),
        keys: reads ? roster.wrapsOf(member) : [],
        ...(wanted === "own" && postsBy(zidure.store, member, call.query)),
        ...(wanted === null && (reads ? threadsOf(zidure.store, community, call.query) : { posts: [] })),
      };
    },

    "GET /api/echo/{echo}/open": (call) => {
      const { store, tokens } = this.communities.zidure;
      const community = this.communities.community(call.part(0));
      tokens.expectAttune(call.headers, community.id);
      if (community.hidden) throw new Refusal(403, "not_open");
      return {
        community: this.communities.describe(community),
        keys: openKeysOf(store, community.id),
        ...threadsOf(store, community, call.query, { onlyOpen: true }),
      };
    },
  };

  /** What somebody is there, as they are told themselves. */
  #standing(member: MemberRow, community: CommunityRow): Fields {
    const { now } = this.communities;
    const { plan, price, role, state, until } = member;
    return {
      role,
      state,
      ...(plan !== null && { plan }),
      ...(until !== null && { paid_until: until }),
      ...(price !== null && { paid: price }),
      lapsed: isLapsed(member, community, now),
      refundable: isRefundable(member, now),
    };
  }
}
