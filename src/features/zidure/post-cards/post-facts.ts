import { useMemo } from "react";
import type { AppState } from "#core/hall.ts";
import type { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { resoundTargetOf } from "../posts/carried.ts";

/** What a card stands for: a repost for the post that it reposts. */
export function useCarried(card: WaveCard): WaveCard {
  const { zidure } = useAppState();
  return useMemo(() => zidure.likes.carriedOf(card), [zidure, card]);
}

export interface PostFacts {
  readonly liked: boolean;
  readonly likes: number;
  readonly disliked: boolean;
  readonly replies: number;
  readonly amplified: boolean;
  readonly amplifies: number;
  readonly reposted: boolean;
  readonly reposts: number;
  readonly views: number;
}

/** What changes about a post while it is shown, and what the user has done with it. */
export function usePostFacts({ echo, post }: WaveCard): PostFacts {
  return useApp((app): PostFacts => {
    const { hype, posts, reposts, v4 } = app.zidure;
    // The copy in a thread hears first of what the user answers there.
    const replies = Math.max(post.reverbs, posts.find(echo.id, post.id)?.reverbs ?? 0);
    return {
      ...likesOf(app, echo.id, post),
      disliked: v4.isDisliked(echo.id, post.id),
      replies,
      amplified: hype.isAmplified(echo.id, post.id),
      amplifies: post.hype,
      reposted: reposts.myResoundOf(resoundTargetOf(post)) !== undefined,
      reposts: post.resounds,
      views: post.views,
    };
  });
}

/** Whether the user likes a post, and how many do. */
export function likesOf(
  { zidure }: AppState,
  echo: string,
  post: EchoPost,
): { liked: boolean; likes: number } {
  const liked = zidure.likes.showsLike(echo, post.id);
  // The like may still be on its way, or have been given to another copy of the post.
  const change = liked === post.liked ? 0 : liked ? 1 : -1;
  return { liked, likes: Math.max(0, post.amp + change) };
}
