import { day } from "#core/durations.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import type { Call, Calls } from "../../server/requests/calls.ts";
import { Given } from "../../server/requests/given.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import type { Asker, Communities } from "./communities.ts";
import { takeDownAll } from "./post-removal.ts";
import { isLapsed, type MemberRow } from "./roster.ts";
import { isBox } from "./terms.ts";

const longestNote = 1000;
/** Who somebody is, sealed to each of the staff. */
const mostWho = 16;
const longestWho = 1000;

/** Somebody who waits to be let in, with what they paid or asked with. */
type Entry = Omit<MemberRow, "n" | "role" | "since" | "blocked">;
const nothingPaid = { plan: null, price: null, until: null };

/** How people come into a community, and out of it again. */
export class Joining {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "GET /api/echo/{echo}/staff_boxes": (call) => {
      const { roster, zidure } = this.communities;
      const { id } = this.communities.community(call.part(0));
      zidure.tokens.expectAttune(call.headers, id);
      const staff = roster.in(id, "active").filter(({ role }) => role !== "member");
      return { boxes: staff.map(({ box }) => box) };
    },

    "POST /api/echo/{echo}/join": (call) => {
      const text = (name: string) => call.body.textOrEmpty(name);
      const box = text("box");
      const invite = text("invite");
      const note = text("note");
      const plan = text("plan");
      const asker = this.communities.ask(call, { by: "member", may: "anybody" }, (caller) =>
        communityStatements.joinMessage(caller, box, { code: invite, note, plan }),
      );
      if (!isBox(box)) throw new Refusal(400, "bad_box");
      if (note.length > longestNote) throw new Refusal(400, "too_long");
      return { state: this.#join(call, asker, { box, invite, note }) };
    },

    "POST /api/echo/{echo}/leave": (call) => {
      const deletes = call.body.flag("delete_posts");
      const { community, member } = this.communities.ask(call, { by: "member", may: "anybody" }, (caller) =>
        communityStatements.leaveMessage(caller, deletes),
      );
      const { now, roster, zidure } = this.communities;
      if (!member || member.state === "left") throw new Refusal(403, "not_member");
      if (member.state === "removed") throw new Refusal(403, "removed");
      if (member.role === "conductor") throw new Refusal(403, "forbidden");
      if (member.state === "paid" || member.state === "declined") throw new Refusal(409, "bad_state");
      if (deletes) takeDownAll(zidure.shelf, member);
      if (member.state === "active") this.communities.needKey(community);
      roster.release(member, now);
      return {};
    },

    "POST /api/echo/{echo}/remark": (call) => {
      const { body } = call;
      const text = (name: string) => body.textOrEmpty(name);
      const next = text("new");
      const box = text("box");
      const day = text("day");
      const from = new Given({ member: text("member"), day, sig: text("sig_old") });
      const { community, mark, member, token } = this.communities.ask(
        call,
        { from, by: "member", may: "anybody" },
        (caller) => communityStatements.remarkMessage(caller, next, box),
      );
      const { roster, zidure } = this.communities;
      const statement = communityStatements.remarkMessage({ community: community.id, mark, day }, next, box);
      zidure.expectSigned(next, text("sig_new"), statement);
      const known = roster.known(community.id, next);
      // The answer was lost, and it is asked for again.
      if (!member && known?.mark === next && known.n === roster.known(community.id, mark)?.n) return {};
      if (member?.state !== "active") throw new Refusal(403, "not_member");
      if (member.role === "conductor") throw new Refusal(403, "forbidden");
      if (!isBox(box)) throw new Refusal(400, "bad_box");
      if (known && known.n !== member.n) throw new Refusal(409, "duplicate");
      // Each new mark asks for a new key. Whoever changed theirs all the time would keep the staff from ever making one.
      if (!zidure.marks.once(token, `remark ${community.id}`, next)) throw new Refusal(401, "bad_token");
      // The keys that were sealed to the earlier box stay: another device of theirs may not have fetched them.
      roster.set(member, { mark: next, box });
      this.communities.needKey(community);
      return {};
    },
  };

  #join(call: Call, { community, mark, token }: Asker, asked: { box: string; invite: string; note: string }) {
    const { body } = call;
    const { invites, now, payments, roster, zidure } = this.communities;
    const known = roster.known(community.id, mark);
    const renews = known !== undefined && isLapsed(known, community, now);
    if (known?.state === "removed") throw new Refusal(403, "removed");
    if (known?.state === "paid") throw new Refusal(409, known.price === null ? "duplicate" : "refund_first");
    if (known?.state === "active" && !(renews && known.mark === mark)) throw new Refusal(409, "duplicate");
    if (community.closed) throw new Refusal(403, "closed");

    const hasCode = invites.isCodeOf(community, asked.invite);
    const isInvited = hasCode || invites.isLinkOf(community, asked.invite);
    if (!isInvited && inviteCode.looksLikeCode(asked.invite)) throw new Refusal(404, "no_code");
    if (!isInvited && community.hidden && !renews) throw new Refusal(403, "invite_required");
    const isRequest = !hasCode && !community.isPaid;
    // The community has become free meanwhile. Whoever pays would believe that their coins are spent.
    if (isRequest && body.has("coins")) throw new Refusal(409, "bad_amount");
    if (!renews && this.#isFull(community.id)) throw new Refusal(403, "community_full");
    // Marks cost nothing, so a token brings one of them in.
    if (!zidure.marks.once(token, `join ${community.id}`, mark)) throw new Refusal(401, "bad_token");
    const who = isRequest && body.has("who") ? body.texts("who", mostWho, longestWho) : [];
    zidure.expectWork(body.maybeObject("pow"));

    if (isRequest) {
      zidure.limitLine("joins", community.id, call);
      if (known?.state !== "requested") this.#letOldestGo(community.id);
      const request = { state: "requested", note: asked.note, who: JSON.stringify(who) } as const;
      this.#place(known, { ...nothingPaid, ...request, community: community.id, mark, box: asked.box });
      return request.state;
    }
    const paid = hasCode ? invites.use(community.id, asked.invite, mark) : payments.pay(community, call);
    if (renews) return roster.set(known, payments.renewed(known, community, paid)).state;
    // The days of a code run from now on, and those of a plan from when they are let in.
    const until = hasCode && paid.days > 0 ? now + paid.days * day : null;
    const { plan, price } = paid;
    this.#place(known, {
      state: "paid",
      note: "",
      who: "[]",
      plan,
      price,
      until,
      community: community.id,
      mark,
      box: asked.box,
    });
    return "paid";
  }

  /** Writes down that somebody waits to be let in, who may have been here before. */
  #place(known: MemberRow | undefined, { community, ...entry }: Entry): void {
    const { now, roster } = this.communities;
    if (!known) {
      roster.add({ ...entry, community, since: now });
      return;
    }
    // Somebody whose time is over, where nobody pays any more, asks like everybody else.
    if (known.state === "active") this.communities.needKey({ id: community });
    roster.dropWraps(known);
    const since = known.state === "requested" && entry.state === "requested" ? known.since : now;
    roster.set(known, { ...entry, role: "member", since });
  }

  /** Keeps the list of requests from filling up: one person could close the community to all others. */
  #letOldestGo(community: string): void {
    const { now, roster, zidure } = this.communities;
    if (roster.count(community, "requested") < zidure.relay.limits.communityRequests) return;
    const [oldest] = roster.in(community, "requested").sort((one, other) => one.since - other.since);
    if (oldest) roster.release(oldest, now);
  }

  #isFull(community: string): boolean {
    const { roster, zidure } = this.communities;
    return roster.taken(community) >= zidure.relay.limits.communityMembers;
  }
}
