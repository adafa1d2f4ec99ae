import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";

/** What a repost reposts, where it brings that along; any other card itself. */
export function carriedBy(card: WaveCard): WaveCard {
  return (EchoPost.isResound(card.post) && card.post.refPost) || card;
}

/** The id of the post that reposts of this one name, also once that is gone. */
export function resoundTargetOf({ id, ref }: EchoPost): string {
  return ref?.kind === "resound" ? ref.id : id;
}
