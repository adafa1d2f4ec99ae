import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { threadChildren } from "../thread/thread-rows.ts";

/** A post that answers no other. */
export interface TopPost {
  readonly post: EchoPost;
  /** Those that answer it directly. */
  readonly replies: readonly EchoPost[];
  /** All that stands below it. */
  readonly count: number;
}

/** The threads of an echo, by how much their posts are liked now or by their age. */
export function topPostsOf(
  { halfLifeDays }: Pick<PublicEcho, "halfLifeDays">,
  posts: readonly EchoPost[],
  { newestFirst, now }: { newestFirst: boolean; now: number },
): readonly TopPost[] {
  const nodes = posts.map((post) => ({ id: post.id, parentId: post.parent, at: post.created, post }));
  const children = threadChildren(nodes);
  const repliesTo = (id: string) => children.get(id) ?? [];
  const countBelow = (top: string) => {
    // Others write them, so they may answer each other in a circle.
    const met = new Set([top]);
    for (const id of met) for (const reply of repliesTo(id)) met.add(reply.id);
    return met.size - 1;
  };
  const tops = posts
    // A Vazad has lost its words after its day.
    .filter(({ expiresMs = Number.POSITIVE_INFINITY, parent }) => parent === undefined && expiresMs > now)
    .map((post) => ({
      height: newestFirst ? 0 : EchoPost.amplitude(post, halfLifeDays, now),
      top: { post, replies: repliesTo(post.id).map(({ post }) => post), count: countBelow(post.id) },
    }));
  tops.sort((one, other) => other.height - one.height || other.top.post.created - one.top.post.created);
  return tops.map(({ top }) => top);
}
