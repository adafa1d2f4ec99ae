import { useCallback } from "react";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { v4MarkTones } from "../avatars/marks.ts";
import { V4CommunityPost } from "../communities/cards/community-post.tsx";
import { CommunityGone } from "../communities/elements/community-gone.tsx";
import { V4FullPost } from "../elements/posts/full-post.tsx";
import { openPublicPost } from "../post-cards/open-post.ts";
import type { PostShown } from "../post-cards/post-frame.tsx";
import { V4PublicPost } from "../post-cards/public-post.tsx";
import { carriedBy } from "../posts/carried.ts";
import { type FeedItem, isOfCommunity } from "./feed-item.ts";

interface Shown extends PostShown {
  /** A tap beside its buttons opens it, as on a phone. */
  opens?: boolean;
  /** What such a tap does, in place of opening its thread. */
  onOpen?: ((item: FeedItem) => void) | undefined;
  /** Tells anonymous authors apart. */
  tone?: number | undefined;
  showJoin?: boolean;
}

/** A post among others, whether it is public or of a community. */
export function FeedPost({ item, ...how }: Shown & { item: FeedItem }) {
  return isOfCommunity(item) ? <PostOfCommunity post={item} {...how} /> : <PublicPost card={item} {...how} />;
}

function PublicPost({ card, full, onOpen, opens, tabIndex, watchSeen }: Shown & { card: WaveCard }) {
  const here = usePlace();
  const { echo, post } = carriedBy(card);
  const open = useCallback(
    () => (onOpen ? onOpen(card) : void openPublicPost(here, echo.id, post.id)),
    [here, card, echo.id, post.id, onOpen],
  );
  return (
    <V4PublicPost
      card={card}
      full={full}
      watchSeen={watchSeen}
      tabIndex={tabIndex}
      onOpen={opens ? open : undefined}
    />
  );
}

function PostOfCommunity({ post, onOpen, opens, ...shown }: Shown & { post: CommunityPost }) {
  const here = usePlace();
  const { community, id } = post;
  const membership = useApp(({ zidure }) => zidure.communities.memberships.readingOf(community));
  const open = useCallback(
    () => void here.app.zidure.ways.openCommunityThread(here, community, id),
    [here, community, id],
  );
  const tap = useCallback(() => (onOpen ? onOpen(post) : open()), [onOpen, open, post]);
  if (!membership)
    return shown.full ? (
      // The frame stays, since the way back is in it.
      <V4FullPost header={null} footer={null} testId={`v4-cpost-full-${id}`}>
        <CommunityGone />
      </V4FullPost>
    ) : null;
  return (
    <V4CommunityPost
      membership={membership}
      post={post}
      {...shown}
      onComment={open}
      onOpenFull={opens ? tap : undefined}
    />
  );
}

/** The colours of those who post in communities without a name: two neighbours never have the same. */
export function tonesOf(items: readonly FeedItem[]): ReadonlyMap<FeedItem, number | undefined> {
  const named = items.map((item) => (isOfCommunity(item) && !item.asHandle ? item.id : undefined));
  const tones = v4MarkTones(named);
  return new Map(items.map((item, at) => [item, tones[at]]));
}
