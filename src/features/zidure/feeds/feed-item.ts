import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { carriedBy } from "../posts/carried.ts";

/** What a feed is made of: public posts, each with its echo, and posts of communities. */
export type FeedItem = WaveCard | CommunityPost;

export function isOfCommunity(item: FeedItem): item is CommunityPost {
  return "community" in item;
}

/** Names a post wherever it comes from, also when it was reposted. */
export function feedKey(item: FeedItem): string {
  if (isOfCommunity(item)) return `c:${item.community}/${item.id}`;
  const { echo, post } = carriedBy(item);
  return `${echo.kind === "community" ? "c" : "p"}:${echo.id}/${post.id}`;
}

export function createdAt(item: FeedItem): number {
  return isOfCommunity(item) ? item.created : item.post.created;
}
