import type { V4Form } from "#records/zidure/form-limits.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { carriedBy } from "../posts/carried.ts";
import { type FeedItem, feedKey, isOfCommunity } from "./feed-item.ts";

/** What the user doesn't want to read. */
export interface Taste {
  /** Echoes of which they want less. */
  readonly notInteresting: ReadonlySet<string>;
  isDisliked(echo: string, post: string): boolean;
}

/** Takes one of each list in turn, and each post once. */
export function mergePublic<Item extends FeedItem>(...lists: readonly (readonly Item[])[]): Item[] {
  const merged = new Map<string, Item>();
  const longest = Math.max(0, ...lists.map(({ length }) => length));
  for (let row = 0; row < longest; row++)
    for (const list of lists) {
      const card = list[row];
      if (card && !merged.has(feedKey(card))) merged.set(feedKey(card), card);
    }
  return [...merged.values()];
}

/** What a feed shows. Echoes that don't interest the user come last. */
export function rowsOf<Item extends FeedItem>(items: readonly Item[], form: V4Form, taste: Taste): Item[] {
  const shown = items.filter((card) => {
    if (isOfCommunity(card)) return !card.removed && !card.parent && card.form === form;
    const { echo, post } = carriedBy(card);
    if (card.post.removed || post.form !== form) return false;
    if (EchoPost.isFlash(card.post) || EchoPost.isFlash(post)) return false;
    return !taste.isDisliked(echo.id, post.id);
  });
  const isLast = (item: FeedItem) => !isOfCommunity(item) && taste.notInteresting.has(item.echo.id);
  return taste.notInteresting.size === 0
    ? shown
    : [...shown.filter((card) => !isLast(card)), ...shown.filter(isLast)];
}
