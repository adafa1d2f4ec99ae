/*
 * Serves a community's staff: one call reads a list, the other carries out a decision about a
 * member. Both pass `communities.ask` with `may: "staff"` and a statement that names what is
 * asked, and a map holds the function for each `kind` or `op`. Decisions check the member's state
 * before they write to the roster, so states follow fixed paths: requested to active or declined,
 * paid to active, active to removed, and removed to no row.
 */
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import type { Call, Calls, Fields } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import type { Communities, KnownAsker } from "./communities.ts";
import { endOfPlan } from "./payments.ts";
import { reportsOf } from "./reports.ts";
import { isBlocked, type MemberRow, outranks } from "./roster.ts";
import { isWrap } from "./terms.ts";

/** How much text of requests one answer has, or nobody with a slow line could ever answer any. The rest comes after these. */
const mostText = 2_000_000;

type Decision = (by: MemberRow, member: MemberRow, call: Call, asker: KnownAsker) => void;

/** Whom a community's Conductor and co-Conductors see, let in and put out. */
export class Staff {
  constructor(private readonly communities: Communities) {}

  /**
   * These functions read `#lists` and `#decisions` when a call comes in, so those fields may be
   * set after this one.
   */
  readonly calls: Calls = {
    "GET /api/echo/{echo}/staff/{kind}": (call) => {
      const kind = call.part(1);
      const list = this.#lists.get(kind);
      if (!list) throw new Refusal(404, "not_found");
      const { community } = this.communities.ask(call, { from: call.query, may: "staff" }, (caller) =>
        communityStatements.staffMessage(caller, kind),
      );
      return { items: list(community.id) };
    },

    "POST /api/echo/{echo}/decide": (call) => {
      const op = call.body.textOrEmpty("op");
      const target = call.body.textOrEmpty("member");
      const asker = this.communities.ask(call, { may: "staff" }, (caller) =>
        communityStatements.decideMessage(caller, op, target),
      );
      const decide = this.#decisions.get(op);
      // Also finds a mark that the member has since replaced, so a decision made from an older
      // list still reaches the same row.
      const member = this.communities.roster.known(asker.community.id, target);
      if (!decide) throw new Refusal(400, "bad_request");
      if (!member) throw new Refusal(404, "not_member");
      decide(asker.member, member, call, asker);
      return {};
    },
  };

  /**
   * A `blocked` of 0 has no end and goes out as an `until` of null; blocks whose time has passed
   * are filtered out first.
   */
  readonly #lists: ReadonlyMap<string, (community: string) => Fields[]> = new Map([
    [
      "members",
      (id) =>
        this.communities.roster.in(id, "active").map(({ box, mark, role }) => ({ member: mark, role, box })),
    ],
    [
      "requests",
      (id) =>
        [...this.#asking(id), ...this.communities.roster.in(id, "paid")].map(
          ({ box, mark, note, since, state, who }) => ({
            member: mark,
            box,
            note,
            who: JSON.parse(who),
            at: since,
            state,
          }),
        ),
    ],
    ["banned", (id) => this.communities.roster.in(id, "removed").map(({ mark }) => ({ member: mark }))],
    [
      "blocked",
      (id) =>
        this.communities.roster
          .in(id, "active")
          .filter((member) => isBlocked(member, this.communities.now))
          .map(({ blocked, mark }) => ({ member: mark, until: blocked || null })),
    ],
    ["reports", (id) => reportsOf(this.communities.zidure.store, id)],
  ]);

  /**
   * A decision refuses by throwing. `approve` and `admit` differ in the state they start from, and
   * only `approve` meets the limit on members.
   */
  readonly #decisions: ReadonlyMap<string, Decision> = new Map<string, Decision>([
    ["approve", (_, member, call, asker) => this.#admit(member, "requested", call, asker)],
    ["admit", (_, member, call, asker) => this.#admit(member, "paid", call, asker)],
    [
      "decline",
      (_, member) => {
        if (member.state !== "requested") throw new Refusal(409, "bad_state");
        // The row and its marks stay; what the person wrote for the staff is emptied.
        this.communities.roster.set(member, { state: "declined", note: "", who: "[]" });
      },
    ],
    ["appoint", (by, member) => this.#appoint(by, member, "co")],
    ["demote", (by, member) => this.#appoint(by, member, "member")],
    [
      "remove",
      (by, member, _, { community }) => {
        if (!outranks(by, member)) throw new Refusal(403, "forbidden");
        if (member.state !== "active") throw new Refusal(409, "bad_state");
        this.communities.roster.dropWraps(member);
        this.communities.roster.set(member, { state: "removed" });
        // Deleting the wraps takes back no key that the member has already opened, so the
        // community needs another one.
        this.communities.needKey(community);
      },
    ],
    [
      "unban",
      (by, member) => {
        // Removal leaves the role as it was, so a co-Conductor can't unban another one: that takes
        // the Conductor.
        if (!outranks(by, member)) throw new Refusal(403, "forbidden");
        if (member.state !== "removed") throw new Refusal(409, "bad_state");
        this.communities.roster.forget(member);
      },
    ],
  ]);

  /** The oldest first. */
  #asking(community: string): MemberRow[] {
    // The total also grows by what is left out, so nothing after the first request that doesn't
    // fit gets in: lengths of 1,500,000, 600,000 and 10 give just the first.
    let text = 0;
    return this.communities.roster.in(community, "requested").filter(({ note, who }) => {
      text += note.length + who.length;
      return text <= mostText;
    });
  }

  /** Lets somebody in, with the key that the others have now. */
  #admit(member: MemberRow, from: MemberRow["state"], { body }: Call, { community }: KnownAsker): void {
    const { now, roster, zidure } = this.communities;
    if (member.state !== from) throw new Refusal(409, "bad_state");
    const wrapped = body.textOrEmpty("wrapped");
    if (!isWrap(wrapped)) throw new Refusal(400, "bad_request");
    // A key sealed for epoch 4 is refused once the community is at 5, as it would be filed under
    // the wrong epoch.
    if (body.has("epoch") && body.whole("epoch") !== community.epoch) throw new Refusal(409, "stale_epoch");
    // Whoever has paid is already counted in `taken`. With a limit of 100, 90 active and 10 paid
    // leave no room for a request, yet those 10 can still be admitted.
    if (from === "requested" && roster.taken(community.id) >= zidure.relay.limits.communityMembers)
      throw new Refusal(409, "community_full");
    roster.set(member, { state: "active", until: endOfPlan(member, now), note: "", who: "[]" });
    roster.wrap(member, community.epoch, wrapped);
  }

  #appoint(by: MemberRow, member: MemberRow, role: "member" | "co"): void {
    if (by.role !== "conductor" || member.role === "conductor") throw new Refusal(403, "forbidden");
    if (member.state !== "active") throw new Refusal(409, "bad_state");
    this.communities.roster.set(member, { role });
  }
}
