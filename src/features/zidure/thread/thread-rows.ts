import type { ThreadNode } from "./thread-node.ts";

type Reply = Pick<ThreadNode, "id" | "parentId" | "at">;

/** Deeper replies stand below each other: further in there would be no room for their words. */
const deepest = 5;

export interface ThreadRow<Node> {
  readonly node: Node;
  /** How far in it stands. */
  readonly depth: number;
  /** The posts above it within whose lines it stands, from the outermost on. */
  readonly within: readonly string[];
  /** How many answer it directly. */
  readonly replies: number;
  readonly folded: boolean;
}

export interface Thread<Node> {
  readonly root: ThreadRow<Node> | undefined;
  /** The replies in the order in which they are read. */
  readonly rows: readonly ThreadRow<Node>[];
  /** All replies, also those that are folded away. */
  readonly count: number;
}

/** The direct replies of each post, the oldest first. */
export function threadChildren<Node extends Reply>(nodes: readonly Node[]): ReadonlyMap<string, Node[]> {
  const children = new Map<string, Node[]>();
  for (const node of nodes) {
    if (node.parentId === undefined) continue;
    const siblings = children.get(node.parentId) ?? [];
    siblings.push(node);
    children.set(node.parentId, siblings);
  }
  for (const siblings of children.values()) siblings.sort((one, other) => one.at - other.at);
  return children;
}

/**
 * A thread as one flat list. Others write it: a chain of any length is no deeper than this function, and each post is there
 * once, also where posts name each other as their parents.
 */
export function threadOf<Node extends Reply>(
  nodes: readonly Node[],
  rootId: string,
  folded: ReadonlySet<string> = new Set(),
): Thread<Node> {
  const children = threadChildren(nodes);
  const repliesTo = (id: string) => children.get(id) ?? [];
  const rowOf = (node: Node, within: readonly string[]): ThreadRow<Node> => ({
    node,
    within,
    depth: within.length,
    replies: repliesTo(node.id).length,
    folded: folded.has(node.id),
  });
  const rootNode = nodes.findLast(({ id }) => id === rootId);
  const rows: ThreadRow<Node>[] = [];
  const met = new Set([rootId]);
  const hidden = !rootNode || folded.has(rootId);
  const waiting = repliesTo(rootId)
    .toReversed()
    .map((node) => ({ node, within: [] as readonly string[], shown: !hidden }));
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, shown, within } = next;
    if (met.has(node.id)) continue;
    met.add(node.id);
    if (shown) rows.push(rowOf(node, within));
    const below = within.length < deepest ? [...within, node.id] : within;
    const isOpen = shown && !folded.has(node.id);
    for (const reply of repliesTo(node.id).toReversed())
      waiting.push({ node: reply, within: below, shown: isOpen });
  }
  return { root: rootNode && rowOf(rootNode, []), rows, count: met.size - 1 };
}
