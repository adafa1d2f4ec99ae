/*
 * Shows the reports the inbox holds as rows above one another, each with a title by kind and
 * count, an explanation and a button to dismiss it. A row whose post is still there opens that
 * post; the others are plain text.
 */
import type { ReportNotice } from "#records/zidure/public-notices.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import type { Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4Band } from "../elements/forms/rules.tsx";
import { openPublicPost } from "../post-cards/open-post.ts";
import styles from "./notif-row.module.css";
import { NotifIcon } from "./notif-row.tsx";

/**
 * Further notices stay in the inbox and are not drawn.
 */
const mostShown = 5;

/** Tells that people have reported the user's posts or profile. */
export function ReportNotices() {
  const notices = useApp(({ zidure }) => zidure.inbox.reportNotices);
  return notices.slice(0, mostShown).map((notice) => (
    <div key={notice.id}>
      <Notice notice={notice} />
      <V4Band />
    </div>
  ));
}

function Notice({ notice }: { notice: ReportNotice }) {
  const here = usePlace();
  const { inbox } = useAppState().zidure;
  const dismiss = useAction(() => inbox.dismissReportNotice(notice));
  const { card, id, kind } = notice;
  // A missing card means that the post is no longer up, except for a report on the profile, which
  // is not about a post. Without the second condition it would be told as a removed post.
  const isUp = card !== undefined || kind === "reported_profile";
  const content = (
    <>
      <NotifIcon icon="flagOutlined" />
      <span className={styles.texts}>
        <Text {...worded(titleOf(notice))} className={styles.title} />
        <Text className={styles.body}>
          {isUp
            ? "Velmura's moderators told you the number. Nobody is told who reported, or from where."
            : "Velmura's moderators told you the number; the post is no longer up. Nobody is told who reported."}
        </Text>
      </span>
    </>
  );
  // The dismiss button stands beside the one that opens the post, since a button can't contain
  // another.
  return (
    <div className={styles.row} data-testid={`v4-report-notice-${id}`}>
      {card ? (
        <button
          type="button"
          className={styles.open}
          onClick={() => void attempt(here, () => openPublicPost(here, card.echo.id, card.post.id))}
        >
          {content}
        </button>
      ) : (
        <span className={styles.plain}>{content}</span>
      )}
      <IconButton
        icon="close"
        size={18}
        label="Dismiss"
        className={styles.dismiss}
        onClick={() => dismiss.run()}
      />
    </div>
  );
}

/**
 * One report has a sentence of its own. Other counts are put in for {0}.
 */
function titleOf({ count, kind }: ReportNotice): Words {
  if (kind === "reported_profile")
    return count === 1 ? "Your profile was reported once" : ["Your profile was reported {0} times", count];
  return count === 1
    ? "A post of yours was reported once"
    : ["A post of yours was reported {0} times", count];
}
