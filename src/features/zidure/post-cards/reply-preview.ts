import type { ThreadNode } from "../thread/thread-node.ts";

/** A reply with how many like it. */
export interface CardReply {
  readonly node: Pick<ThreadNode, "id" | "at" | "removed" | "body" | "tag" | "voice" | "pav" | "photo">;
  readonly likes: number;
}

interface Weighed {
  readonly node: Pick<ThreadNode, "at" | "removed">;
  readonly likes: number;
}

const mostShown = 2;

/** The replies that are liked most, and of equal ones the oldest. */
export function previewOf<Reply extends Weighed>(replies: readonly Reply[]): readonly Reply[] {
  return replies
    .filter(({ node }) => !node.removed)
    .sort((one, other) => other.likes - one.likes || one.node.at - other.node.at)
    .slice(0, mostShown);
}
