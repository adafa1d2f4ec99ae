/** Who gets a body in which way. Each list keeps the order of the recipients. */
export interface SendPlan {
  /** Members who could read the group's envelope once they have the chain. */
  readonly give: string[];
  /** Members who have the chain. */
  readonly sealed: string[];
  readonly pairwise: string[];
}

export function planGroupSend(
  isReady: (member: string) => boolean,
  holders: ReadonlySet<string>,
  recipients: readonly string[],
): SendPlan {
  const plan: SendPlan = { give: [], sealed: [], pairwise: [] };
  for (const member of recipients) {
    if (!isReady(member)) plan.pairwise.push(member);
    else plan[holders.has(member) ? "sealed" : "give"].push(member);
  }
  return plan;
}
