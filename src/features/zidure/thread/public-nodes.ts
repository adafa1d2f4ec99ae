import type { AppState } from "#core/hall.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { postMediaOf } from "../media/post-media-of.ts";
import { quoteDataOf } from "../post-cards/quote-data.ts";
import type { ThreadNode } from "./thread-node.ts";

export type PublicNode = ThreadNode<WaveCard>;

/**
 * The posts of an echo that is followed or open, in the order in which the service has them. Of those that somebody has written who is
 * blocked, only the one that was opened is there: what hangs below the others isn't shown without them.
 */
export function publicThreadNodes(app: AppState, echoId: string, opened: string): readonly PublicNode[] {
  const { inbox, posts } = app.zidure;
  const echo = posts.publicEchoOf(echoId);
  if (!echo) return [];
  return posts
    .of(echoId)
    .filter((post) => post.id === opened || !inbox.blocksAuthor(post))
    .map((post) => publicNodeOf(app, { echo, post }));
}

export function publicNodeOf(app: AppState, card: WaveCard): PublicNode {
  const { zidure } = app;
  const { echo, post } = card;
  const { audio, clip, images } = postMediaOf(card);
  return {
    id: post.id,
    parentId: post.parent,
    tag: EchoPost.tag(post),
    mine: zidure.keys.isMine(echo.id, post.pn),
    byConductor: post.pn === echo.conductor,
    body: post.body,
    at: post.created,
    removed: post.removed,
    title: post.title ?? "",
    images,
    clip,
    audioId: audio,
    badge: post.badge,
    pav: post.pav,
    voice: post.voice,
    photo: EchoPost.photoIn(post, echo.id),
    echoId: echo.id,
    quote: quoteDataOf(app, post),
    chapterRoot: post.form === "chapter" && post.parent === undefined,
    source: card,
  };
}
