/*
 * Draws the bubbles for a post whose pictures fill the viewer: like, dislike, reply and filing.
 * Likes and dislikes run through the same doDeed path as the row below a post in a list, while
 * filing opens the focus sheet. States and counts are gathered in one selector, so the bubbles are
 * drawn from a single reading of the app.
 */
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Fitted } from "#ui/text/fitted.tsx";
import { V4Bubble } from "../../elements/posts/action-buttons.tsx";
import { showV4FocusSheet } from "../../saved/show-focus-sheet.ts";
import styles from "../../viewer/post-bubbles.module.css";
import { type CommunityDeed, dislike, doDeed, like } from "./community-deeds.ts";
import { filedCardOf, seenKeyOf, viewOf } from "./post-view.ts";

interface CommunityPostBubblesProps {
  membership: Membership;
  post: CommunityPost;
  /**
   * Left undefined, the reply bubble is not drawn at all.
   */
  onComment: (() => void) | undefined;
  /** Closes the viewer that it stands in. */
  close: () => void;
}

/** What can be done with a post, below its pictures. */
export function CommunityPostBubbles({ membership, post, onComment, close }: CommunityPostBubblesProps) {
  const here = usePlace();
  const view = useApp((app) => viewOf(app, membership, post));
  // One key serves both the question whether the post is filed and the sheet that files it. With
  // two different keys the icon would not show what the sheet has done.
  const postKey = seenKeyOf(post);
  const { filed, replies, ...done } = useApp((app) => ({
    filed: app.zidure.collections.inFocus(postKey),
    replies: post.reverbs,
    like: like.done?.(app, post),
    dislike: dislike.done?.(app, post),
    likes: post.amp,
  }));
  // A deed's done may be undefined, which the default turns into false, so a bubble always gets a
  // definite pressed state. When done, like takes its own colour and dislike turns white.
  const bubble = (deed: CommunityDeed, isDone = false, count?: number) => (
    <V4Bubble
      icon={(isDone && deed.doneIcon) || deed.icon}
      label={deed.label}
      count={count}
      colour={isDone ? (deed === like ? deed.colour : "white") : undefined}
      pressed={isDone}
      testId={`v4-bubble-${deed.id}`}
      onTap={() => attempt(here, () => doDeed(deed, here, view, membership, post))}
    />
  );
  return (
    <div className={styles.bubbles}>
      <Fitted>
        {bubble(like, done.like, done.likes)}
        {bubble(dislike, done.dislike)}
        {onComment && (
          <V4Bubble
            icon="chatBubbleOutline"
            label="Reply"
            count={replies}
            testId="v4-bubble-reply"
            onTap={() => {
              // The viewer is told to close first; the other order would start the answer while
              // the viewer still stands.
              close();
              onComment();
            }}
          />
        )}
        {!post.nsv && (
          <V4Bubble
            icon={filed ? "centerFocusStrong" : "centerFocusWeak"}
            label="Reruv"
            colour={filed ? "var(--green)" : undefined}
            testId="v4-bubble-focus"
            onTap={() =>
              showV4FocusSheet(here, filedCardOf(membership.info, post), postKey, { community: true })
            }
          />
        )}
      </Fitted>
    </div>
  );
}
