import { useMemo } from "react";
import type { EchoPost, VoiceRef, WaveCard } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";

/** The id of the post that reposts of this one name. */
export function resoundTargetOf({ id, ref }: EchoPost): string {
  return ref?.kind === "resound" ? ref.id : id;
}

/** The @handle that posted it, if any did. */
export function voiceOf({ echo, post }: WaveCard): VoiceRef | undefined {
  if (post.voice || echo.kind !== "voice") return post.voice;
  const { avatar, handle, id, pav, title } = echo;
  return { id, handle, title, pav, avatar };
}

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
  return useApp(({ zidure: { hype, likes, posts, reposts, v4 } }): PostFacts => {
    // The copy in a thread hears first of what the user answers there.
    const replies = Math.max(post.reverbs, posts.find(echo.id, post.id)?.reverbs ?? 0);
    const liked = likes.likedByMe(echo.id, post.id);
    // It may have been liked where another copy of the post was shown.
    const change = liked === post.liked ? 0 : liked ? 1 : -1;
    return {
      liked,
      likes: Math.max(0, post.amp + change),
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
