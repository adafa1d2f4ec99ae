/*
 * Draws a row of bubbles for one post, to stand in a viewer's footer. The counts and pressed
 * states come from the facts of the carried card, so that and the deeds work on the same post.
 * Most bubbles are built from a deed's own description; views, reply and focus are written out,
 * since they aren't deeds.
 */
import { WaveCard } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Fitted } from "#ui/text/fitted.tsx";
import { V4Bubble } from "../elements/posts/action-buttons.tsx";
import { amplify, dislike, like, type PostDeed, repost, share } from "../post-cards/menu/post-deeds.ts";
import { useCarried, usePostFacts } from "../post-cards/post-facts.ts";
import { showV4FocusSheet } from "../saved/show-focus-sheet.ts";
import styles from "./post-bubbles.module.css";

interface V4PostBubblesProps {
  card: WaveCard;
  /** Opens its thread where the viewer was opened from. */
  onReply: () => void;
  /** Closes the viewer that it stands in. */
  close: () => void;
}

/** What can be done with a post, below its pictures. */
export function V4PostBubbles({ card, onReply, close }: V4PostBubblesProps) {
  const here = usePlace();
  const carried = useCarried(card);
  const facts = usePostFacts(carried);
  const { echo, post } = carried;
  // The post's id is joined to its echo's, and the same key is used to look the post up in focus
  // and to file it. Both must keep this form, or a filed post would show as not filed.
  const postKey = `${echo.id}/${post.id}`;
  const filed = useApp(({ zidure }) => zidure.collections.inFocus(postKey));
  const bubble = (deed: PostDeed) => {
    // Three cases: a deed without `done` gives `undefined`, and its bubble has no pressed state;
    // false is passed on as not pressed; true brings the `doneIcon`, if there is one, and the
    // deed's colour, or else white.
    const done = deed.done?.(facts);
    return (
      <V4Bubble
        icon={(done && deed.doneIcon) || deed.icon}
        label={deed.label}
        count={deed.count?.(facts)}
        colour={done ? (deed.colour ?? "white") : undefined}
        {...(done !== undefined && { pressed: done })}
        testId={`v4-bubble-${deed.id}`}
        onTap={() => attempt(here, () => deed.run(here, card, carried))}
      />
    );
  };
  // The viewer is closed first, because `onReply` opens the thread in the place below it.
  function reply(): void {
    close();
    onReply();
  }
  return (
    <div className={styles.bubbles}>
      <Fitted>
        <V4Bubble icon="visibility" label="Views" count={facts.views} testId="v4-bubble-views" />
        {bubble(like)}
        {bubble(dislike)}
        <V4Bubble
          icon="chatBubbleOutline"
          label="Reply"
          count={facts.replies}
          testId="v4-bubble-reply"
          onTap={reply}
        />
        {bubble(amplify)}
        {bubble(repost)}
        {bubble(share)}
        <V4Bubble
          icon={filed ? "centerFocusStrong" : "centerFocusWeak"}
          label="Reruv"
          colour={filed ? "var(--green)" : undefined}
          testId="v4-bubble-focus"
          onTap={() =>
            showV4FocusSheet(here, WaveCard.toJson(carried), postKey, { topic: WaveCard.topicOf(carried) })
          }
        />
      </Fitted>
    </div>
  );
}
