import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { createdAt, type FeedItem, feedKey, isOfCommunity } from "../feeds/feed-item.ts";
import type { Taste } from "../feeds/feed-rows.ts";
import { carriedBy } from "../posts/carried.ts";
import { addresses, mediaIds } from "../service/echo-api.ts";

/** A long post on a shelf. */
export interface ShelfItem<Item extends FeedItem = FeedItem> {
  readonly card: Item;
  /** Where the picture of its card lies. */
  readonly thumb: string | undefined;
  /** It has a voice note. */
  readonly audio: boolean;
}

export interface Shelves {
  /** The posts with a clip, in the order of the cards. */
  readonly watch: readonly ShelfItem<WaveCard>[];
  /** All others, the newest first. */
  readonly read: readonly ShelfItem[];
}

/** Each long post once, also when it was reposted. Those of communities are all to be read. */
export function shelvesOf(
  cards: readonly WaveCard[],
  taste: Taste,
  inCommunities: readonly CommunityPost[] = [],
): Shelves {
  const shelves = { watch: [] as ShelfItem<WaveCard>[], read: [] as ShelfItem[] };
  const seen = new Set<string>();
  for (const posted of cards) {
    const card = carriedBy(posted);
    const { echo, post } = card;
    const key = feedKey(card);
    const isLong = post.form === "chapter" && !post.parent && !post.removed && !EchoPost.isFlash(post);
    if (!isLong || seen.has(key)) continue;
    seen.add(key);
    if (taste.isDisliked(echo.id, post.id)) continue;
    const clip = post.media.find(mediaIds.isVideo);
    const shown = clip
      ? mediaIds.posterOf(clip)
      : post.media.find((id) => !mediaIds.isVideo(id) && !mediaIds.isAudio(id));
    const thumb = shown && addresses.media(echo.id, shown);
    const audio = post.media.some(mediaIds.isAudio);
    shelves[clip ? "watch" : "read"].push({ card, thumb, audio });
  }
  for (const post of inCommunities)
    if (post.form === "chapter") shelves.read.push({ card: post, thumb: undefined, audio: false });
  shelves.read.sort((one, other) => createdAt(other.card) - createdAt(one.card));
  return shelves;
}

/** Nothing for a post without words. */
export function titleOf(item: FeedItem): string {
  const { text = "", title } = isOfCommunity(item) ? item : { text: item.post.body, title: item.post.title };
  return title?.trim() || firstLineOf(text);
}

/** Without what makes it a heading, a quote or an entry of a list. */
function firstLineOf(text: string): string {
  for (const line of text.split("\n")) {
    const words = line.replace(/^[#>*\-\s]+/, "").trim();
    if (words) return words;
  }
  return "";
}

/** How many cards stand beside each other in a window of this width, and how wide all of them are together. */
export function layoutFor(available: number): { width: number; columns: number } {
  const width = Math.min(Math.max(available - 48, 240), 1120);
  return { width, columns: width >= 860 ? 3 : width >= 540 ? 2 : 1 };
}
