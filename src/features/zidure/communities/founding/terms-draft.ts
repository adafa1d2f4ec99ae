import { readInteger } from "#core/json.ts";
import { sameData } from "#core/same-data.ts";
import { CommunityInfo, type PaidPlan, paidPlans } from "#records/zidure/communities/community-info.ts";
import { type CommunityForm, communityName } from "../settings/community-settings.ts";

/** What the form holds about a community, as it was typed. */
export interface TermsDraft {
  readonly handle: string;
  readonly title: string;
  readonly blurb: string;
  /** Changed on a page of their own. */
  readonly rules: string;
  readonly topics: readonly string[];
  readonly hidden: boolean;
  readonly adult: boolean;
  readonly isPaid: boolean;
  readonly prices: Readonly<Record<PaidPlan, string>>;
}

const longestName = 24;

/** That of a new community, or what an existing one has now. */
export function draftOf(info: CommunityInfo | undefined): TermsDraft {
  const { adult = false, blurb = "", handle = "", prices, rules = "", title = "", topics = [] } = info ?? {};
  const priceOf = (plan: PaidPlan) => String(prices?.[plan] ?? "");
  return {
    adult,
    blurb,
    handle,
    rules,
    title,
    topics,
    hidden: info !== undefined && CommunityInfo.isHidden(info),
    isPaid: info !== undefined && CommunityInfo.isPaid(info),
    prices: { once: priceOf("once"), month: priceOf("month"), year: priceOf("year") },
  };
}

/** What can stand in a name, of what was typed or pasted. */
export function nameIn(typed: string): string {
  return typed
    .toLowerCase()
    .replace(/[^a-z\d_]/g, "")
    .slice(0, longestName);
}

/** Prices count only while the community is paid for. One that is no whole number above 0 isn't offered. */
export function termsIn({ isPaid, prices, ...terms }: TermsDraft): CommunityForm {
  const offered = (plan: PaidPlan) => {
    const price = isPaid ? (readInteger(prices[plan].trim()) ?? 0) : 0;
    return price > 0 ? price : undefined;
  };
  return { ...terms, prices: { once: offered("once"), month: offered("month"), year: offered("year") } };
}

/** What somebody has changed in the form. The rest may have been changed elsewhere meanwhile, and stays as it is there. */
export function changedTerms(before: TermsDraft, after: TermsDraft): Partial<CommunityForm> {
  const former = new Map<string, unknown>(Object.entries(termsIn(before)));
  const changed = Object.entries(termsIn(after)).filter(
    ([name, value]) => !sameData(value, former.get(name)),
  );
  return Object.fromEntries(changed);
}

/** Whether each step of the form has what it needs. A name is checked with the service elsewhere. */
export const isComplete: readonly ((draft: TermsDraft) => boolean)[] = [
  ({ topics }) => topics.length > 0,
  (draft) => !draft.isPaid || paidPlans.some((plan) => termsIn(draft).prices[plan] !== undefined),
  ({ handle, title }) => title.trim() !== "" && communityName.test(handle),
];
