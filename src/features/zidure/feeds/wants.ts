/*
 * Decides whether a row of a feed is shown to the user, from the mutes, blocks and removals in the
 * app's state. A community's row is judged by its own author and mark. A public one is judged
 * together with what it carries, so a repost goes when either side is blocked or muted.
 */
import type { AppState } from "#core/hall.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { carriedBy } from "../posts/carried.ts";
import { type FeedItem, isOfCommunity } from "./feed-item.ts";

export function wantsPost({ zidure }: AppState, item: FeedItem): boolean {
  const { communities, inbox, moderation, v4 } = zidure;
  if (isOfCommunity(item)) {
    const { asKey = "", asProfile = "", community, pn } = item;
    const isMuted = v4.mutedHandles.has(asProfile) || communities.memberships.isMarkMuted(community, pn);
    return !isMuted && !inbox.blocksKey(asKey);
  }
  const carried = carriedBy(item);
  const isBlocked = ({ echo, post }: WaveCard) =>
    inbox.blocksKey(echo.conductor) || inbox.blocksVoice(echo.id, echo.line) || inbox.blocksAuthor(post);
  return (
    !moderation.hasRemoved(item) &&
    !communities.memberships.isMarkMuted(carried.echo.id, carried.post.pn) &&
    !isMuted(item, v4.mutedHandles) &&
    ![item, carried].some(isBlocked)
  );
}

/** Whether the owner of its echo or its author is muted, by their ids, or one of those of what it reposts. */
export function isMuted(card: WaveCard, muted: ReadonlySet<string>): boolean {
  // When Ana reposts Ben, a set with only Ben's id gives true: her card misses, the carried one
  // hits.
  return [card, carriedBy(card)].some(
    ({ echo, post }) => muted.has(echo.id) || muted.has(post.voice?.id ?? ""),
  );
}
