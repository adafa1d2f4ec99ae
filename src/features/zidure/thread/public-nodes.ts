import type { AppState } from "#core/hall.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { postMediaOf } from "../media/post-media-of.ts";
import { quoteDataOf } from "../post-cards/quote-data.ts";
import type { ThreadNode } from "./thread-node.ts";

export type PublicNode = ThreadNode<WaveCard>;

/** The posts of an echo that is followed or open, in the order in which the service has them. */
export function publicThreadNodes(app: AppState, echoId: string): readonly PublicNode[] {
  const { posts } = app.zidure;
  const echo = posts.publicEchoOf(echoId);
  return echo ? posts.of(echoId).map((post) => publicNodeOf(app, { echo, post })) : [];
}

export function publicNodeOf({ zidure }: AppState, card: WaveCard): PublicNode {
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
    quote: quoteDataOf(post),
    chapterRoot: post.form === "chapter" && post.parent === undefined,
    source: card,
  };
}
