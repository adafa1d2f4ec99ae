import type { AppState } from "#core/hall.ts";
import { carriedBy } from "../posts/carried.ts";
import { type FeedItem, isOfCommunity } from "./feed-item.ts";

/**
 * The post that an item stands for, as it can be read here. The repost of a community's post brings none of its words, so that is the
 * one at hand, if any is.
 */
export function readableOf({ zidure }: AppState, item: FeedItem): FeedItem | undefined {
  if (isOfCommunity(item)) return item;
  const carried = carriedBy(item);
  if (carried.echo.kind !== "community") return carried;
  const community = zidure.communities.memberships.readingOf(carried.echo.id);
  return community?.posts.find(
    ({ id, removed, text }) => id === carried.post.id && !removed && text !== undefined,
  );
}
