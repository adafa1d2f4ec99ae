/*
 * Lets the user like or answer somebody else's Vazad. The two actions treat the timer differently:
 * a like is sent while the page goes on, whereas a reply holds the page until its sheet and its
 * sending are through.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { Flash } from "../flash-records.ts";
import styles from "./flash-viewer.module.css";
import { replyToFlash } from "./reply-to-flash.tsx";

/**
 * Shared with MyFooter, so that the viewer can give both footers the same props.
 */
export interface FooterProps {
  flash: Flash;
  /** The page doesn't turn by itself until this is done. */
  whileStanding: (work: () => Promise<void>) => Promise<void>;
}

/** Below somebody else's: what the user can answer. */
export function ReaderFooter({ flash, whileStanding }: FooterProps) {
  const here = usePlace();
  const { id, voice } = flash;
  const { likes } = here.app.zidure;
  // Read from the likes store and not kept here, so the heart and aria-pressed follow whatever the
  // store holds for this Vazad.
  const liked = useApp(() => likes.likedByMe(voice.id, id));
  // The next Vazad is liked also while the service hears of this one.
  const like = () => attempt(here, () => likes.amplifyPublic(voice.id, flash));
  // The whole of replyToFlash is the standing work, including any rounds in which the user changes
  // the words.
  const reply = useAction(() => whileStanding(() => replyToFlash(here, flash)));
  return (
    <div className={styles.footer} data-testid="v4-flash-actions">
      <TipButton
        className={styles.like}
        label="Like"
        aria-pressed={liked}
        data-testid="v4-flash-like"
        onClick={like}
      >
        <Icon name={liked ? "favorite" : "favoriteBorder"} size={24} />
      </TipButton>
      <button type="button" className={styles.reply} data-testid="v4-flash-reply" onClick={reply.run}>
        <Icon name="reply" size={20} />
        <Text>Reply to Vazad</Text>
      </button>
    </div>
  );
}
