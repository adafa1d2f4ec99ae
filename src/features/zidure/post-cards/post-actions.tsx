/*
 * Draws the row of buttons below a post. Most come from the shared deeds through one helper, while
 * replying and saving have buttons of their own. State and counts are those of the carried post,
 * so a repost shows the numbers of what it stands for.
 */
import { WaveCard } from "#records/zidure/public-post.ts";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { V4Action } from "../elements/posts/action-buttons.tsx";
import { V4FocusAction } from "../saved/focus-action.tsx";
import { amplify, dislike, like, type PostDeed, repost, share } from "./menu/post-deeds.ts";
import { replyToPublicPost } from "./open-post.ts";
import { usePostFacts } from "./post-facts.ts";
import { PostActionRow } from "./post-frame.tsx";

interface PostActionsProps {
  card: WaveCard;
  carried: WaveCard;
}

/** What can be done with a post, below it. */
export function PostActions({ card, carried }: PostActionsProps) {
  const here = usePlace();
  const facts = usePostFacts(carried);
  const { echo, post } = carried;
  // Turns a deed into a button. An unfinished deed, or one without a `doneIcon`, keeps its usual
  // icon, and a finished one without a colour gets the ink colour.
  const action = (deed: PostDeed) => {
    // Undefined for a deed that can't be done or undone, such as sharing; `pressed` is then not
    // passed at all.
    const done = deed.done?.(facts);
    // A count of 0 is hidden just like a missing one.
    const count = deed.count?.(facts);
    return (
      <V4Action
        icon={(done && deed.doneIcon) || deed.icon}
        tip={deed.label}
        count={count ? String(count) : undefined}
        colour={done ? (deed.colour ?? "var(--ink)") : undefined}
        {...(done !== undefined && { pressed: done })}
        testId={`v4-${deed.id}-${post.id}`}
        onTap={() => attempt(here, () => deed.run(here, card, carried))}
      />
    );
  };
  return (
    <PostActionRow>
      {action(like)}
      {action(dislike)}
      <V4Action
        icon="chatBubbleOutline"
        tip="Reply"
        count={facts.replies > 0 ? String(facts.replies) : undefined}
        testId={`v4-comment-${post.id}`}
        onTap={() => replyToPublicPost(here, echo.id, post.id)}
      />
      {action(amplify)}
      {action(repost)}
      {action(share)}
      <V4FocusAction
        postKey={`${echo.id}/${post.id}`}
        card={() => WaveCard.toJson(carried)}
        topic={WaveCard.topicOf(carried)}
      />
    </PostActionRow>
  );
}
