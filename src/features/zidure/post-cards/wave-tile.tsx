/*
 * Draws one post of a list as a tile: a button that names the echo it came from, and the post's
 * card below. Two cards are in play: the listed one gives the heading, the node, the views and
 * what is shared or reposted, while the one it carries gives the counts and decides what a tap
 * opens. A repost from a community is handed to V4PublicPost instead.
 */
import { useMemo } from "react";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, VoiceRef, type WaveCard } from "#records/zidure/public-post.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoAvatar } from "../avatars/echo-avatar.tsx";
import { TopicChips } from "../elements/topics/topic-chips.tsx";
import { publicNodeOf } from "../thread/public-nodes.ts";
import styles from "./echo-post-card.module.css";
import { EchoPostCard } from "./echo-post-card.tsx";
import { openPublicPost } from "./open-post.ts";
import { useCarried, usePostFacts } from "./post-facts.ts";
import { V4PublicPost } from "./public-post.tsx";
import { showResoundSheet } from "./sheets/repost-sheet.tsx";
import { sharePublicPost } from "./sheets/share-post.tsx";

interface WaveTileProps {
  card: WaveCard;
  /** Something is being done with it. */
  busy?: boolean;
  /**
   * Called on a tap while the carried card is the card itself. When it is another one, the tap
   * opens that one and this stays uncalled.
   */
  onOpen: () => void;
  onLike: () => void;
}

/** A post in a list of posts from many echoes, below the name of its own. */
export function WaveTile({ card, busy = false, onOpen, onLike }: WaveTileProps) {
  const app = useAppState();
  const here = usePlace();
  const carried = useCarried(card);
  const facts = usePostFacts(carried);
  // Built anew when app or card is another object, not when a field of the card is changed in
  // place, as a like does. The counts therefore come from facts.
  const node = useMemo(() => publicNodeOf(app, card), [app, card]);
  const { echo, post } = card;
  const { quote } = node;
  // Has to stay below the hooks, since React needs the same hooks in the same order at each
  // render. V4PublicPost gets the card alone, so busy, onOpen and onLike have no effect here.
  if (EchoPost.isResound(post) && carried.echo.kind === "community") return <V4PublicPost card={card} />;
  return (
    <div className={styles.tile}>
      <button
        type="button"
        className={styles.echo}
        data-testid={`wave-echo-${post.id}`}
        onClick={() =>
          void (echo.kind === "voice"
            ? app.zidure.ways.showProfile(here, echo.handle, { seed: post.voice ?? VoiceRef.of(echo) })
            : app.zidure.ways.showEcho(here, { echo: echo.id }))
        }
      >
        <EchoAvatar echo={echo} size={22} />
        <Text verbatim maxLines={1}>
          {PublicEcho.display(echo)}
        </Text>
        {echo.topics.length > 0 && <TopicChips codes={echo.topics} />}
        {busy && <ProgressRing size={14} />}
      </button>
      <EchoPostCard
        node={node}
        onLike={onLike}
        likes={facts.likes}
        liked={facts.liked}
        reposts={facts.reposts}
        reposted={facts.reposted}
        replyCount={facts.replies}
        views={post.views}
        enabled={!echo.closed && !busy}
        pending={EchoPost.isPending(post)}
        onOpen={carried === card ? onOpen : () => openPublicPost(here, carried.echo.id, carried.post.id)}
        onShare={() => attempt(here, () => sharePublicPost(here, card))}
        onRepost={() => attempt(here, () => showResoundSheet(here, card))}
        onQuote={quote && (() => openPublicPost(here, quote.echoId, quote.postId))}
      />
    </div>
  );
}
