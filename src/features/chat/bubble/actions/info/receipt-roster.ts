/** How far a message has come with a member of a group, the least first. */
export const receiptBucketNames = ["pending", "delivered", "seen"] as const;
export type ReceiptBucket = (typeof receiptBucketNames)[number];

export type Roster = Record<ReceiptBucket, string[]>;

export function receiptBuckets(
  members: readonly string[],
  delivered: ReadonlySet<string>,
  seen: ReadonlySet<string>,
): Roster {
  const roster: Roster = { pending: [], delivered: [], seen: [] };
  for (const member of members)
    roster[seen.has(member) ? "seen" : delivered.has(member) ? "delivered" : "pending"].push(member);
  return roster;
}

/** The furthest that the message has come with anybody. */
export function firstReceiptBucket(roster: Roster): ReceiptBucket {
  return receiptBucketNames.findLast((bucket) => roster[bucket].length > 0) ?? "pending";
}
