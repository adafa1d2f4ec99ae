import type { AppState } from "#core/hall.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { carriedBy } from "../posts/carried.ts";
import { type FeedItem, isOfCommunity } from "./feed-item.ts";

/** Whom the user doesn't want to hear of. */
interface Unwanted {
  readonly mutedHandles: ReadonlySet<string>;
  /** By their public keys, with the names that they had. */
  readonly blockedEchoKeys: ReadonlyMap<string, string>;
}

export function wantsPost({ rows, zidure }: AppState, item: FeedItem): boolean {
  const { communities, inbox, moderation, v4 } = zidure;
  if (!isOfCommunity(item)) {
    const isBlocked = ({ echo, post }: WaveCard) =>
      inbox.blocksVoice(echo) ||
      (post.voice !== undefined && inbox.blocksVoice({ id: post.voice.id, line: [] }));
    const carried = carriedBy(item);
    const isMuted = communities.memberships.isMarkMuted(carried.echo.id, carried.post.pn);
    if (isMuted || moderation.hasRemoved(item)) return false;
    return isWanted(item, v4) && ![item, carried].some(isBlocked);
  }
  const { asKey = "", community, pn } = item;
  const { profile: id = "" } = rows.provenVoices.get(asKey) ?? {};
  const isBlocked = v4.blockedEchoKeys.has(asKey) || inbox.blocksVoice({ id, line: [] });
  return !isBlocked && !v4.mutedHandles.has(id) && !communities.memberships.isMarkMuted(community, pn);
}

/** Whether neither the owner of its echo nor its author is muted or blocked, nor those of what it reposts. */
export function isWanted(card: WaveCard, { blockedEchoKeys, mutedHandles }: Unwanted): boolean {
  if (mutedHandles.size === 0 && blockedEchoKeys.size === 0) return true;
  return [card, carriedBy(card)].every(
    ({ echo, post }) =>
      ![echo.id, post.voice?.id ?? ""].some((id) => mutedHandles.has(id)) &&
      ![echo.conductor, post.pn].some((key) => blockedEchoKeys.has(key)),
  );
}
