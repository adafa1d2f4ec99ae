/*
 * Puts the facts of a community into words: its price, what a code gives, its size and who may
 * read it.
 */
import { CommunityInfo, paidPlans } from "#records/zidure/communities/community-info.ts";
import type { Lang, Words } from "#ui/language/lang.ts";

const periods = { once: "{0} Velm once", month: "{0} Velm a month", year: "{0} Velm a year" } as const;

/** What a paid community costs. */
export function priceLine(lang: Lang, { prices }: CommunityInfo): string {
  // Plans without a price drop out, so { month: 30 } gives "30 Velm a month" and no prices give an
  // empty text.
  return paidPlans
    .flatMap((plan) => (prices[plan] === undefined ? [] : lang.tx(periods[plan], prices[plan])))
    .join(" · ");
}

/** What an invite code gives. */
export function codeAdmits(days: number): Words {
  // 0 days stand for no end.
  return days > 0
    ? ["Your invite code lets you in for {0} days.", days]
    : "Your invite code lets you in, with no end date.";
}

export function membersOf(lang: Lang, { members }: CommunityInfo): string {
  return `${members} ${lang.plural(members, "member", "members")}`;
}

export function listingOf(info: CommunityInfo): "Exclusive" | "Open to all" {
  return CommunityInfo.isHidden(info) ? "Exclusive" : "Open to all";
}
