import * as v from "valibot";
import type { OrgMembership } from "./membership.ts";

const halfDay = 43_200_000;

/** What the user's other devices learn of a work account's organisation: enough to live by its rules, and no key. */
export const toldMembership = v.object({
  name: v.string(),
  rules: v.record(v.string(), v.unknown()),
  peers: v.array(v.string()),
  seen: v.pipe(v.number(), v.integer()),
  leaseDays: v.pipe(v.number(), v.integer()),
});
export type ToldMembership = v.InferOutput<typeof toldMembership>;

/** Nothing for somebody who was removed. */
export function toldOf({
  leaseDays,
  name,
  peers,
  rules = {},
  seen,
  state,
}: OrgMembership): ToldMembership | undefined {
  // Its storage for backups is sealed with a key that stays where the account has joined.
  const { bt: _, ...open } = rules;
  // They may be thousands, and matter only where the others may be given less than they.
  const colleagues = rules.forward_out === false ? [...peers] : [];
  return state === "active" ? { name, rules: open, peers: colleagues, seen, leaseDays } : undefined;
}

/** Each answer of the organisation is newer than the last, and the others needn't hear of them all. */
export function isNews(next: ToldMembership | undefined, last: unknown): boolean {
  const before = v.is(toldMembership, last) ? last : undefined;
  if (!next || !before) return next !== before;
  return (
    next.seen - before.seen > halfDay ||
    JSON.stringify({ ...next, seen: before.seen }) !== JSON.stringify(before)
  );
}
