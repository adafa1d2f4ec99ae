import * as v from "valibot";
import type { OrgMembership } from "./membership.ts";

/** What the user's other devices learn of a work account's organisation: enough to live by its rules, and no key. */
export const toldMembership = v.object({
  name: v.string(),
  rules: v.record(v.string(), v.unknown()),
  peers: v.array(v.string()),
});
export type ToldMembership = v.InferOutput<typeof toldMembership>;

/** Nothing for somebody who was removed. */
export function toldOf({ name, peers, rules = {}, state }: OrgMembership): ToldMembership | undefined {
  // Its storage for backups is sealed with a key that stays where the account has joined.
  const { bt: _, ...open } = rules;
  // They may be thousands, and matter only where the others may be given less than they.
  const colleagues = rules.forward_out === false ? [...peers] : [];
  return state === "active" ? { name, rules: open, peers: colleagues } : undefined;
}

/** Whether an answer of the organisation says something else than the others know. */
export function isNews(next: ToldMembership | undefined, last: unknown): boolean {
  return JSON.stringify(next) !== JSON.stringify(last);
}
