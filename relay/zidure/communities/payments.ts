import { day, hour } from "#core/durations.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { mostCoins } from "#records/zidure/velm.ts";
import type { Call, Calls } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { isOpened } from "../openings.ts";
import type { Communities } from "./communities.ts";
import type { CommunityRow } from "./community-row.ts";
import { addIncome, statementOf } from "./earnings.ts";
import { isLapsed, type MemberRow } from "./roster.ts";

/** So many days somebody pays for; 0 for no end. */
const planDays = { once: 0, month: 30, year: 365 } as const;
type Plan = keyof typeof planDays;

/** Somebody who paid and isn't let in for this long may have their Velm back. */
const beforeRefund = 72 * hour;

/** What members pay with coins that nobody can trace, and what becomes of it. */
export class Payments {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/renew": (call) => {
      const code = call.body.textOrEmpty("code");
      const plan = call.body.textOrEmpty("plan");
      const { community, mark, member } = this.communities.ask(
        call,
        { by: "member", may: "anybody" },
        (caller) =>
          communityStatements.renewMessage(caller, code ? `code:${inviteCode.inviteHex(code)}` : plan),
      );
      if (member?.state !== "active") throw new Refusal(403, "not_member");
      if (member.until === null) throw new Refusal(409, "no_need");
      // Two devices of one member may renew what ends soon in the same moment.
      const { body } = call;
      if (body.has("until") && body.whole("until") !== member.until) throw new Refusal(409, "outdated");
      const paid = code ? this.communities.invites.use(community.id, code, mark) : this.pay(community, call);
      this.communities.roster.set(member, this.renewed(member, community, paid));
      return {};
    },

    "POST /api/echo/{echo}/refund": (call) => {
      const { now, roster, zidure } = this.communities;
      const { community, mark, member } = this.communities.ask(
        call,
        { by: "member", may: "anybody" },
        (caller) => communityStatements.refundMessage(caller),
      );
      const payer = `refund ${community.id} ${mark}`;
      const items = zidure.coins.issue(call, payer, (velm) => {
        if (!member || !isRefundable(member, now)) throw new Refusal(409, "not_refundable");
        if (velm !== member.price) throw new Refusal(409, "bad_amount");
        addIncome(zidure.store, community.id, now, { refunded: velm });
        roster.release(member, now);
      });
      return { items };
    },

    "GET /api/echo/{echo}/staff/earnings": (call) => {
      const { now, zidure } = this.communities;
      const { community } = this.communities.ask(call, { from: call.query, may: "conductor" }, (caller) =>
        communityStatements.staffMessage(caller, "earnings"),
      );
      return statementOf(zidure.store, community.id, now, zidure.relay.limits);
    },
  };

  /** Nobody can pay while the wallet is closed. */
  expectOpen(): void {
    if (!isOpened(this.communities.zidure.store, "wallet")) throw new Refusal(403, "paid_closed");
  }

  /** Takes the coins of a request, which have to be exactly what its plan costs. */
  pay(
    community: CommunityRow,
    { body }: Call,
  ): Pick<MemberRow, "plan" | "price"> & { readonly days: number } {
    this.expectOpen();
    const { now, zidure } = this.communities;
    const plan = body.oneOf("plan", Object.keys(planDays) as Plan[]);
    const price = plan && community[plan];
    if (!price) throw new Refusal(409, "bad_amount");
    if (zidure.coins.take(body.objects("coins", mostCoins)) !== price) throw new Refusal(409, "bad_amount");
    addIncome(zidure.store, community.id, now, { paid: price });
    return { plan, price, days: planDays[plan] };
  }

  /** More time for somebody who is in. It goes on from where the present one ends. */
  renewed(
    member: MemberRow,
    community: CommunityRow,
    { days, plan, price }: Pick<MemberRow, "plan" | "price"> & { readonly days: number },
  ): Partial<MemberRow> {
    const { now } = this.communities;
    const until = days > 0 ? Math.max(now, member.until ?? now) + days * day : null;
    // A month that is paid by itself stays one, with the days of a code on top.
    const keeps = plan === "code" && until !== null && !isLapsed(member, community, now);
    return keeps ? { until } : { until, plan, price };
  }
}

/** When the time ends that somebody has paid for, if they are let in now. */
export function endOfPlan({ plan, until }: MemberRow, now: number): number | null {
  const days = plan === "month" || plan === "year" ? planDays[plan] : 0;
  return days > 0 ? now + days * day : until;
}

export function isRefundable({ price, since, state }: MemberRow, now: number): boolean {
  return state === "paid" && price !== null && now - since >= beforeRefund;
}
