import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";

/** What a repost reposts, where it brings that along; any other card itself. */
export function carriedBy(card: WaveCard): WaveCard {
  return (EchoPost.isResound(card.post) && card.post.refPost) || card;
}
