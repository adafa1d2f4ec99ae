/*
 * Manages the two ways to be invited: one link per community, which can be used again and again,
 * and codes that are spent by one person. Staff set the link, and the conductor makes, lists and
 * revokes codes. Values that people bring are hashed and compared with the stored hashes, codes
 * after codeOf has put them into one form. Joining asks isCodeOf and isLinkOf first and calls use
 * only once the join is otherwise settled.
 */
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import type { Calls } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import type { Communities } from "./communities.ts";
import type { CommunityRow } from "./community-row.ts";

interface CodeRow {
  readonly hash: string;
  readonly community: string;
  /** 0 for no end. */
  readonly days: number;
  /**
   * A code leaves new once, through use or #revoke, and nothing here brings it back.
   */
  readonly state: "new" | "used" | "revoked";
  readonly made: number;
  readonly used_at: number | null;
  readonly used_by: string | null;
}

const linkForm = /^[\w-]{16,64}$/;
const mostAtOnce = 100;
const longestTerm = 3650;
/** How many used and revoked codes are listed. */
const mostListed = 1000;

/** A community's link, and the codes that each let one person in. Only their hashes are kept. */
export class Invites {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/invite": (call) => {
      const value = call.body.textOrEmpty("code");
      if (!linkForm.test(value)) throw new Refusal(400, "bad_request");
      // By the link, a Conductor who has only their words left finds the community again.
      const { community } = this.communities.ask(call, { may: "staff" }, (caller) =>
        communityStatements.inviteMessage(caller, value),
      );
      const { store } = this.communities.zidure;
      const hash = inviteCode.inviteHex(value);
      // Leaving out the community itself lets staff set the same link again without a conflict.
      if (store.get("SELECT 1 FROM communities WHERE invite = ? AND id <> ?", hash, community.id))
        throw new Refusal(409, "taken");
      // There is room for one hash, so a new link ends the one before it.
      store.run("UPDATE communities SET invite = ? WHERE id = ?", hash, community.id);
      return {};
    },

    "POST /api/echo/{echo}/codes": (call) => {
      const { body } = call;
      const op = body.oneOf("op", ["list", "make", "revoke"] as const);
      if (!op) throw new Refusal(400, "bad_request");
      // For list and revoke the hashes stay empty and the days 0, so the check below passes for
      // them.
      const hashes = op === "make" ? body.texts("hashes", mostAtOnce, 64) : [];
      const days = op === "make" ? body.whole("days") : 0;
      if (!hashes.every((hash) => /^[\da-f]{64}$/.test(hash)) || days > longestTerm)
        throw new Refusal(400, "bad_request");
      // One text stands for the whole batch in the statement: a digest over all hashes when
      // making, the single hash when revoking.
      const hash = op === "make" ? inviteCode.codesDigest(hashes) : body.textOrEmpty("hash");
      const { community } = this.communities.ask(call, { may: "conductor" }, (caller) =>
        communityStatements.codesMessage(caller, op, { days, hash }),
      );
      if (op === "make") this.#make(community.id, hashes, days);
      if (op === "revoke") this.#revoke(community.id, hash);
      return op === "list" ? this.#list(community.id) : {};
    },
  };

  /** The community that a link or an unused code leads to, and for a code its days. */
  invitation(value: string): { community: string; days?: number } | undefined {
    // The value is tried as a link just as it came, then as a code. A used or revoked code leads
    // nowhere, like an unknown one.
    const { store } = this.communities.zidure;
    const hash = inviteCode.inviteHex(value);
    const linked = store.get<{ id: string }>("SELECT id FROM communities WHERE invite = ?", hash);
    if (linked) return { community: linked.id };
    const code = this.#code(value);
    return code?.state === "new" ? code : undefined;
  }

  /** Takes a code, and gives the days for which it lets its user in; 0 for no end. */
  use(community: string, value: string, mark: string): { days: number; plan: "code"; price: null } {
    const { now, zidure } = this.communities;
    const code = this.#code(value);
    // A code of another community gets the same answer as one that does not exist.
    if (code?.community !== community || code.state === "revoked") throw new Refusal(404, "no_code");
    if (code.state === "used") throw new Refusal(409, "code_used");
    // Joining has checked for room, token and work before this, so a join refused on those grounds
    // does not cost the code.
    zidure.store.run(
      "UPDATE community_codes SET state = 'used', used_at = ?, used_by = ? WHERE hash = ?",
      now,
      mark,
      code.hash,
    );
    // The price is null because nothing was paid. Joining relies on it: somebody waiting with a
    // code who joins again gets duplicate, not refund_first.
    return { days: code.days, plan: "code", price: null };
  }

  /**
   * The state is not looked at, so a used or revoked code counts too, and use then refuses it with
   * the fitting reason.
   */
  isCodeOf({ id }: CommunityRow, value: string): boolean {
    return this.#code(value)?.community === id;
  }

  /**
   * A community without a link has null here, which no hash equals.
   */
  isLinkOf({ invite }: CommunityRow, value: string): boolean {
    return value !== "" && inviteCode.inviteHex(value) === invite;
  }

  /** People type codes in their own way. */
  #code(value: string): CodeRow | undefined {
    const hash = inviteCode.inviteHex(inviteCode.codeOf(value));
    return this.communities.zidure.store.get("SELECT * FROM community_codes WHERE hash = ?", hash);
  }

  #make(community: string, hashes: readonly string[], days: number): void {
    const { now, zidure } = this.communities;
    // Only unused codes count towards the limit. With a limit of 500 and 450 unused, 50 more fit
    // and 51 are refused, the whole batch at once.
    if (this.#unused(community) + hashes.length > zidure.relay.limits.communityCodes)
      throw new Refusal(409, "codes_cap");
    // A hash that is there already is skipped and keeps its days and state, so sending a batch
    // twice does not revive used codes.
    for (const hash of hashes)
      zidure.store.run(
        "INSERT OR IGNORE INTO community_codes (hash, community, days, made) VALUES (?, ?, ?, ?)",
        hash,
        community,
        days,
        now,
      );
  }

  /**
   * Revoking a revoked code again succeeds and changes nothing, while a used one is refused.
   */
  #revoke(community: string, hash: string): void {
    const { store } = this.communities.zidure;
    const code = store.get<CodeRow>("SELECT * FROM community_codes WHERE hash = ?", hash);
    if (code?.community !== community) throw new Refusal(404, "no_code");
    if (code.state === "used") throw new Refusal(409, "code_used");
    store.run("UPDATE community_codes SET state = 'revoked' WHERE hash = ?", hash);
  }

  #list(community: string) {
    const { relay, store } = this.communities.zidure;
    // The comparison gives 0 for new codes and 1 for others, so unused ones come first, then the
    // latest made; the hash settles ties. The limit leaves room for a full set of unused codes and
    // 1000 more.
    const items = store.all<CodeRow>(
      `SELECT * FROM community_codes WHERE community = ? ORDER BY state <> 'new', made DESC, hash
        LIMIT ${relay.limits.communityCodes + mostListed}`,
      community,
    );
    return {
      max: relay.limits.communityCodes,
      items: items.map(({ days, hash, made, state, used_at, used_by }) => ({
        h: hash,
        days,
        state,
        made,
        ...(used_at !== null && { used_at }),
        ...(used_by !== null && { used_by }),
      })),
    };
  }

  /**
   * Used and revoked codes are not counted, so revoking one makes room for another.
   */
  #unused(community: string): number {
    const sql = "SELECT count(*) AS n FROM community_codes WHERE community = ? AND state = 'new'";
    return this.communities.zidure.store.get<{ n: number }>(sql, community)?.n ?? 0;
  }
}
