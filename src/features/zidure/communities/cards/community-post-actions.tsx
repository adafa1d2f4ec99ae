/*
 * Draws the row of buttons below a community post, and none below a reply that a visitor reads. A
 * view worked out from the membership and the post decides which buttons appear and whether like
 * and dislike react to a tap. Deeds share one path: the tap goes through attempt to doDeed with
 * that view, while the button's count and state are read back from the deed itself.
 */
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { V4Action } from "../../elements/posts/action-buttons.tsx";
import { PostActionRow } from "../../post-cards/post-frame.tsx";
import { V4FocusAction } from "../../saved/focus-action.tsx";
import { type CommunityDeed, dislike, doDeed, like, publicDeeds } from "./community-deeds.ts";
import { filedCardOf, seenKeyOf, viewOf } from "./post-view.ts";

interface CommunityPostActionsProps {
  membership: Membership;
  post: CommunityPost;
  onComment?: (() => void) | undefined;
}

/** What can be done with a post, below it. Visitors have none below a reply. */
export function CommunityPostActions({ membership, post, onComment }: CommunityPostActionsProps) {
  const here = usePlace();
  const view = useApp((app) => viewOf(app, membership, post));
  const isReply = post.parent !== undefined;
  // This return has to stay below both hooks: membership can change between renders, and React
  // needs the same hooks to run each time.
  if (!view.isMember && isReply) return null;
  const likeTip = view.isMember ? like.label : "Join to like";
  // A visitor to a post that is not public still gets the like button, but without a tap handler,
  // and the dislike button is left out.
  const canTaste = view.isMember || view.isPublic;
  const action = (deed: CommunityDeed, how: { tip?: string; always?: boolean } = {}) => (
    <Deed
      key={deed.id}
      deed={deed}
      post={post}
      {...how}
      onTap={canTaste ? () => attempt(here, () => doDeed(deed, here, view, membership, post)) : undefined}
    />
  );
  return (
    <PostActionRow>
      {action(like, { tip: likeTip, always: isReply })}
      {canTaste && action(dislike)}
      {!isReply && <Reply post={post} onTap={onComment} />}
      {view.isPublic && publicDeeds.map((deed) => action(deed))}
      {!isReply && !post.nsv && (
        <V4FocusAction postKey={seenKeyOf(post)} card={() => filedCardOf(membership.info, post)} community />
      )}
    </PostActionRow>
  );
}

interface DeedProps {
  deed: CommunityDeed;
  post: CommunityPost;
  tip?: string;
  /** Also shows that nobody has done it. */
  always?: boolean;
  onTap: (() => void) | undefined;
}

function Deed({ deed, post, tip = deed.label, always = false, onTap }: DeedProps) {
  // A deed may lack count or done. Without count no number is shown, even with always; without
  // done the pressed prop is left out instead of being passed as false. With a count of 0, a
  // reply's like shows "0" because of always, and a post's like shows nothing.
  const { count, done } = useApp((app) => ({ count: deed.count?.(post), done: deed.done?.(app, post) }));
  return (
    <V4Action
      icon={(done && deed.doneIcon) || deed.icon}
      tip={tip}
      count={count !== undefined && (count > 0 || always) ? String(count) : undefined}
      colour={done ? deed.colour : undefined}
      {...(done !== undefined && { pressed: done })}
      testId={`v4-c${deed.id}-${post.id}`}
      onTap={onTap}
    />
  );
}

function Reply({ post, onTap }: Pick<DeedProps, "post" | "onTap">) {
  const count = useApp(() => post.reverbs);
  return (
    <V4Action
      icon="chatBubbleOutline"
      tip="Reply"
      count={count > 0 ? String(count) : undefined}
      testId={`v4-ccomment-${post.id}`}
      onTap={onTap}
    />
  );
}
