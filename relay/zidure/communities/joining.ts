import { inviteCode } from "#crypto/identity/invite-code.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import type { Call, Calls } from "../../server/calls.ts";
import { Given } from "../../server/given.ts";
import { Refusal } from "../../server/refusal.ts";
import { isKey } from "../ids.ts";
import type { Asker, Communities } from "./communities.ts";
import { takeDownAll } from "./post-removal.ts";
import { isBlocked, isLapsed, type MemberRow } from "./roster.ts";
import { isBox } from "./terms.ts";

const longestNote = 1000;
/** Who somebody is, sealed to each of the staff. */
const mostWho = 16;
const longestWho = 1000;

/** What somebody is from now on, with what they paid or asked with. */
type Entry = Pick<MemberRow, "state" | "plan" | "price" | "until">;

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
      const [box, invite, note, plan] = [text("box"), text("invite"), text("note"), text("plan")];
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
      // A block doesn't end by leaving and coming back.
      if (!isBlocked(member, now)) roster.forget(member);
      else {
        roster.dropWraps(member);
        roster.set(member, { ...{ role: "member", state: "left", plan: null, price: null, until: null } });
      }
      return {};
    },

    "POST /api/echo/{echo}/remark": (call) => {
      const { body } = call;
      const text = (name: string) => body.textOrEmpty(name);
      const [next, box, day] = [text("new"), text("box"), text("day")];
      const from = new Given({ member: text("member"), day, sig: text("sig_old") });
      const { community, mark, member } = this.communities.ask(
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
      if (!isKey(next) || !isBox(box)) throw new Refusal(400, "bad_box");
      if (known && known.n !== member.n) throw new Refusal(409, "duplicate");
      roster.dropWraps(member);
      roster.set(member, { mark: next, box });
      this.communities.needKey(community);
      return {};
    },
  };

  #join(call: Call, { community, mark, token }: Asker, asked: { box: string; invite: string; note: string }) {
    const { body } = call;
    const { invites, now, roster, zidure } = this.communities;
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
    if (!renews && this.#isFull(community.id, isRequest)) throw new Refusal(403, "community_full");
    // Marks cost nothing, so a token brings one of them in.
    if (!zidure.marks.once(token, `join ${community.id}`, mark)) throw new Refusal(401, "bad_token");
    const who = isRequest && body.has("who") ? body.texts("who", mostWho, longestWho) : [];
    zidure.expectWork(body.maybeObject("pow"));

    const entry: Entry = isRequest
      ? { state: "requested", plan: null, price: null, until: null }
      : this.#enter(hasCode, { id: community.id, invite: asked.invite, mark, renews });
    const change = { ...entry, note: isRequest ? asked.note : "", who: JSON.stringify(who) };
    if (!known) roster.add({ ...change, community: community.id, mark, box: asked.box, since: now });
    else if (entry.state === "active") roster.set(known, change);
    else {
      const since = known.state === "requested" ? known.since : now;
      // Somebody whose time is over, where nobody pays any more, asks like everybody else.
      if (known.state === "active") this.communities.needKey(community);
      roster.dropWraps(known);
      roster.set(known, { ...change, mark, box: asked.box, role: "member", since });
    }
    return entry.state;
  }

  #enter(
    hasCode: boolean,
    { id, invite, mark, renews }: { id: string; invite: string; mark: string; renews: boolean },
  ): Entry {
    if (!hasCode) throw new Refusal(403, "paid_closed");
    const { until } = this.communities.invites.use(id, invite, mark);
    return { state: renews ? "active" : "paid", plan: "code", price: null, until };
  }

  #isFull(community: string, isRequest: boolean): boolean {
    const { roster, zidure } = this.communities;
    const { communityMembers, communityRequests } = zidure.relay.limits;
    if (isRequest && roster.count(community, "requested") >= communityRequests) return true;
    return roster.count(community, "active") + roster.count(community, "paid") >= communityMembers;
  }
}
