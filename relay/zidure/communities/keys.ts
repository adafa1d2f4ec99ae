/*
 * Stores a new round of keys for a community: one wrapped key for each active member and, where
 * the community isn't hidden, the open key as well. A staff call goes through `ask` with a
 * statement over the epoch and a digest of the wraps, then the whole set is checked against the
 * roster and written. Raising the community's epoch is the last write, and posting compares with
 * that number.
 */
import { communityStatements, wrapsDigest } from "#crypto/zidure/community-statements.ts";
import type { Calls } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { isKey } from "../ids.ts";
import type { Communities } from "./communities.ts";
import { isWrap } from "./terms.ts";

/** Takes the keys that a community's staff makes for its members. */
export class Keys {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/keys": (call) => {
      const { body } = call;
      const { roster, zidure } = this.communities;
      const epoch = body.whole("epoch");
      const open = body.textOrEmpty("open");
      const wraps = body
        .objects("wraps", zidure.relay.limits.communityMembers)
        .map((wrap) => [wrap.textOrEmpty("member"), wrap.textOrEmpty("wrapped")] as const);
      const { community } = this.communities.ask(call, { may: "staff" }, (caller) => {
        const digest = wrapsDigest(wraps);
        return open
          ? communityStatements.keysOpenMessage(caller, epoch, digest, open)
          : communityStatements.keysMessage(caller, epoch, digest);
      });
      if (!wraps.every(([, wrapped]) => isWrap(wrapped)) || (open && !isKey(open)))
        throw new Refusal(400, "bad_request");
      // Whoever was quicker has made this key already, or somebody has come or gone meanwhile. Nobody may be left out.
      const members = new Map(roster.in(community.id, "active").map((member) => [member.mark, member]));
      // Both counts are needed: with members a, b and c, the wraps a, a, b have the right length
      // but only two marks. A stranger's mark in place of c would pass here, and the lookup in the
      // loop stops it.
      const isForAll =
        wraps.length === members.size && new Set(wraps.map(([mark]) => mark)).size === members.size;
      // At epoch 4 only 5 is taken, so the slower of two devices that both send 5 is refused.
      const isCurrent = epoch === community.epoch + 1 && (open !== "") === (community.hidden === 0);
      if (!isCurrent || !isForAll) throw new Refusal(409, "stale_epoch");
      for (const [mark, wrapped] of wraps) {
        const member = members.get(mark);
        if (!member) throw new Refusal(409, "stale_epoch");
        roster.wrap(member, epoch, wrapped);
      }
      const { store } = zidure;
      if (open)
        store.run(
          "INSERT INTO community_open_keys (community, epoch, key) VALUES (?, ?, ?)",
          community.id,
          epoch,
          open,
        );
      store.run("UPDATE communities SET epoch = ?, rekey = 0 WHERE id = ?", epoch, community.id);
      return {};
    },
  };
}
