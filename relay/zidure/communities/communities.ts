import type { CommunityCaller } from "#crypto/zidure/community-statements.ts";
import type { Call, Calls, Fields } from "../../server/requests/calls.ts";
import type { Given } from "../../server/requests/given.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import type { Zidure } from "../zidure.ts";
import { type CommunityRow, communityRow, describe, versionOf } from "./community-row.ts";
import { Finding } from "./finding.ts";
import { Founding } from "./founding.ts";
import { Invites } from "./invites.ts";
import { Joining } from "./joining.ts";
import { Keys } from "./keys.ts";
import { Payments } from "./payments.ts";
import { Posting } from "./posting.ts";
import { Reading } from "./reading.ts";
import { isBlocked, isLapsed, type MemberRow, Roster } from "./roster.ts";
import { Staff } from "./staff.ts";

/** What somebody has to be. A "writer" is a member who may post. */
type Right = "anybody" | "writer" | "staff" | "conductor";

interface Question {
  /** Where the signature stands, and under which name the mark that made it. */
  readonly from?: Given | URLSearchParams;
  readonly by?: "by" | "member" | "pn";
  readonly may: Right;
  /** Most requests hold for a day and come with its token. Some have only the token, and some neither. */
  readonly proof?: "day" | "token" | "signature";
}

/** Somebody who has proved to have a mark, and to be what they need to be for what they ask. */
export interface Asker {
  readonly community: CommunityRow;
  readonly mark: string;
  /** Sets their token apart from others. */
  readonly token: string;
  readonly member: MemberRow | undefined;
}

export interface KnownAsker extends Asker {
  readonly member: MemberRow;
}

/** A base class, so that these are there before the groups of calls are built. */
class CommunitiesGround {
  readonly roster: Roster;

  constructor(readonly zidure: Zidure) {
    this.roster = new Roster(zidure.store);
  }

  get now(): number {
    return this.zidure.now;
  }

  community(id: string): CommunityRow {
    const community = communityRow(this.zidure.store, id);
    if (!community) throw new Refusal(404, "no_echo");
    return community;
  }

  describe(community: CommunityRow | string): Fields {
    const row = typeof community === "string" ? this.community(community) : community;
    return describe(row, this.zidure.relay.limits.communityMembers);
  }

  /** Each signed request comes through here. `statement` builds the text that it signs. */
  ask(
    call: Call,
    question: Question & { readonly may: Exclude<Right, "anybody"> },
    statement: (caller: CommunityCaller) => string,
  ): KnownAsker;
  ask(call: Call, question: Question, statement: (caller: CommunityCaller) => string): Asker;
  ask(
    call: Call,
    { by = "by", from, may, proof = "day" }: Question,
    statement: (caller: CommunityCaller) => string,
  ): Asker {
    const community = this.community(call.part(0));
    const { tokens } = this.zidure;
    const token = proof === "signature" ? "" : tokens.expectAttune(call.headers, community.id);
    const given = from ?? call.body;
    const text = (name: string) =>
      (given instanceof URLSearchParams ? given.get(name) : given.textOrEmpty(name)) ?? "";
    const mark = text(by);
    const caller = { community: community.id, mark };
    if (proof === "day") this.zidure.expectSignedToday(mark, given, (day) => statement({ ...caller, day }));
    else this.zidure.expectSigned(mark, text("sig"), statement({ ...caller, day: "" }));
    const member = this.roster.member(community.id, mark);
    this.#expectRight(may, community, member);
    return { community, mark, token, member };
  }

  /**
   * Refuses a change that was made on top of what isn't so any more, for whoever says what they knew: it would undo what another
   * device of the staff has changed since.
   */
  expectPresent(community: CommunityRow, body: Given): void {
    const known = body.textOrEmpty("was");
    if (known && known !== versionOf(community)) throw new Refusal(409, "outdated");
  }

  /** Marks that a community needs a new key: somebody who has the present one may no longer read what comes. */
  needKey({ id }: Pick<CommunityRow, "id">): void {
    this.zidure.store.run("UPDATE communities SET rekey = 1 WHERE id = ?", id);
  }

  #expectRight(right: Right, community: CommunityRow, member: MemberRow | undefined): void {
    if (right === "anybody") return;
    if (member?.state !== "active") throw new Refusal(403, right === "writer" ? "not_member" : "forbidden");
    if (right === "conductor" && member.role !== "conductor") throw new Refusal(403, "forbidden");
    if (right === "staff" && member.role === "member") throw new Refusal(403, "forbidden");
    if (isLapsed(member, community, this.now)) throw new Refusal(403, "lapsed");
    if (right === "writer" && isBlocked(member, this.now)) throw new Refusal(403, "muted");
  }
}

/** Spaces with members, whose posts the relay keeps and can't read. */
export class Communities extends CommunitiesGround {
  readonly founding = new Founding(this);
  readonly invites = new Invites(this);
  readonly payments = new Payments(this);

  /** The calls whose path begins with a fixed word. */
  readonly finding: Calls = new Finding(this).calls;

  /** Where a community has a call of its own, it takes the place of the one for profiles. */
  readonly calls: Calls = {
    ...this.founding.calls,
    ...this.invites.calls,
    ...this.payments.calls,
    ...new Reading(this).calls,
    ...new Joining(this).calls,
    ...new Staff(this).calls,
    ...new Keys(this).calls,
    ...new Posting(this).calls,
  };
}

/** What communities and profiles have in common. Whatever is in neither table, a community doesn't answer. */
export const alsoOfCommunities: ReadonlySet<string> = new Set([
  "GET /api/echo/{echo}/avatar",
  "GET /api/echo/{echo}/media/{media}",
  "POST /api/echo/{echo}/report",
  "POST /api/echo/{echo}/posts/{post}/amplify",
  "DELETE /api/echo/{echo}/posts/{post}/amplify",
  "POST /api/echo/{echo}/posts/{post}/dislike",
  "DELETE /api/echo/{echo}/posts/{post}/dislike",
  "GET /api/echo/{echo}/posts/{post}/dislikes",
  "POST /api/echo/{echo}/posts/{post}/hype",
]);
