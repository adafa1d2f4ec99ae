import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { threadChildren } from "../thread/thread-rows.ts";

/** A post that answers no other. */
export interface TopPost {
  readonly post: EchoPost;
  /** The replies that answer the post directly. */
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
    // Others write the replies, so they may answer each other in a circle.
    const met = new Set([top]);
    for (const id of met) for (const reply of repliesTo(id)) met.add(reply.id);
    return met.size - 1;
  };
  // Of a Vazad whose day is over, only the replies are left.
  const isLeft = ({ expiresMs = Number.POSITIVE_INFINITY, id }: EchoPost) =>
    expiresMs > now || repliesTo(id).length > 0;
  const tops = posts
    .filter((post) => post.parent === undefined && isLeft(post))
    .map((post) => ({
      height: newestFirst ? 0 : EchoPost.amplitude(post, halfLifeDays, now),
      top: { post, replies: repliesTo(post.id).map(({ post }) => post), count: countBelow(post.id) },
    }));
  tops.sort((one, other) => other.height - one.height || other.top.post.created - one.top.post.created);
  return tops.map(({ top }) => top);
}
