import * as v from "valibot";
import type { OrgMembership } from "./membership.ts";

/**
 * What the user's other devices learn of a work account's organisation: enough to live by its rules. Those with the account's words can
 * open the rest, and take part by themselves.
 */
export const toldMembership = v.object({
  name: v.string(),
  rules: v.record(v.string(), v.unknown()),
  peers: v.array(v.string()),
  /** `OrgAdmission`, sealed for them. */
  admission: v.optional(v.string()),
  /** The key of the account's backups, sealed as well. */
  archive: v.optional(v.string()),
});
export type ToldMembership = v.InferOutput<typeof toldMembership>;

/** What a device of the account needs to get into its organisation. */
export const orgAdmission = v.object({
  id: v.string(),
  sector: v.string(),
  /** In base64url. */
  dirKey: v.string(),
  /** The keys with which the account has joined, in base64. It may have moved to other words since. */
  pairs: v.string(),
});
export type OrgAdmission = v.InferOutput<typeof orgAdmission>;

/** Nothing for somebody who was removed. */
export function toldOf(
  { name, peers, rules = {}, state }: OrgMembership,
  sealed: Pick<ToldMembership, "admission" | "archive">,
): ToldMembership | undefined {
  // Its storage for backups is sealed with a key that only members have.
  const { bt: _, ...open } = rules;
  // They may be thousands, and matter only where the others may be given less than they.
  const colleagues = rules.forward_out === false ? [...peers] : [];
  return state === "active" ? { name, rules: open, peers: colleagues, ...sealed } : undefined;
}

/** Whether an answer of the organisation says something else than the others know. */
export function isNews(next: ToldMembership | undefined, last: unknown): boolean {
  return JSON.stringify(next) !== JSON.stringify(last);
}
