/*
 * Draws one thread in the list of a public echo. The post is paired with its echo as a card, and
 * the card is resolved to the post it carries, which is another one for a repost. Numbers and the
 * place to open come from the carried post, while the body, the views and the moderation sheet
 * belong to the listed post itself. The replies are narrowed down to a short preview.
 */
import { useMemo } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { EchoPostCard } from "../post-cards/echo-post-card.tsx";
import { like, repost, share } from "../post-cards/menu/post-deeds.ts";
import { openPublicPost } from "../post-cards/open-post.ts";
import { useCarried, usePostFacts } from "../post-cards/post-facts.ts";
import { V4PublicPost } from "../post-cards/public-post.tsx";
import { previewOf } from "../post-cards/reply-preview.ts";
import { publicNodeOf } from "../thread/public-nodes.ts";
import { showPublicModSheet } from "./mod-sheet.tsx";
import type { TopPost } from "./top-posts.ts";

interface VaroPostProps {
  echo: PublicEcho;
  top: TopPost;
  moderates: boolean;
}

/** One thread of a Varo, as its page lists it. A repost has the numbers of the post that it reposts, and leads there. */
export function VaroPost({ echo, top, moderates }: VaroPostProps) {
  const app = useAppState();
  const here = usePlace();
  const { count, post, replies } = top;
  // Kept as one object while echo and post stay the same, because the node below is memoised on it
  // and the reply count compares it by identity.
  const card = useMemo(() => ({ echo, post }), [echo, post]);
  // If this is `card` itself, the thread's own `count` is shown; otherwise the replies of the
  // carried post are. A plain thread with a count of 3 shows 3, and a repost of a post with 7
  // replies shows 7.
  const carried = useCarried(card);
  const facts = usePostFacts(carried);
  const node = useMemo(() => publicNodeOf(app, card), [app, card]);
  // The choice is made on light entries of time, removal and likes, so that full nodes are built
  // only for the replies that `previewOf` gives back.
  const preview = useMemo(() => {
    const found = replies.map((post) => ({
      node: { at: post.created, removed: post.removed },
      likes: post.amp,
      post,
    }));
    return previewOf(found).map(({ likes, post }) => ({ node: publicNodeOf(app, { echo, post }), likes }));
  }, [app, echo, replies]);
  // This return has to stay below the hooks, since React needs them to run in the same order on
  // every render.
  if (EchoPost.isResound(post) && carried.echo.kind === "community") return <V4PublicPost card={card} />;
  const { quote } = node;
  return (
    <EchoPostCard
      node={node}
      likes={facts.likes}
      liked={facts.liked}
      reposts={facts.reposts}
      reposted={facts.reposted}
      views={post.views}
      replies={preview}
      replyCount={carried === card ? count : facts.replies}
      enabled={!echo.closed}
      pending={EchoPost.isPending(post)}
      onOpen={() => void openPublicPost(here, carried.echo.id, carried.post.id)}
      onLike={() => attempt(here, () => like.run(here, card, carried))}
      onShare={() => attempt(here, () => share.run(here, card, carried))}
      // A repost would outlive the post.
      onRepost={
        EchoPost.isFlash(post) ? undefined : () => attempt(here, () => repost.run(here, card, carried))
      }
      onQuote={quote && (() => void openPublicPost(here, quote.echoId, quote.postId))}
      onHold={moderates ? () => attempt(here, () => showPublicModSheet(here, echo, post)) : undefined}
    />
  );
}
