/*
 * Chooses what stands under the messages: the bar for a blocked contact first, then the read-only
 * notice, then the composer. The scheduled strip is mounted above whichever is chosen, and the
 * answers to a request join in only where the composer shows.
 */
import { RequestAnswers, RequestNote } from "#features/people/contacts/request-answers.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { GradientMiniButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { Composer } from "../composer/composer.tsx";
import { ScheduledStrip } from "../composer/later/scheduled-strip.tsx";
import { useVisitState } from "../visit-scope.tsx";
import { readOnlyNotice } from "./banner-texts.ts";
import styles from "./chat-bottom.module.css";

/** Below the messages: the composer, or why the user can't write here. */
export function ChatBottom() {
  const { conversation } = useVisitState();
  // Here blocked holds the account id instead of true, so one test both picks the bar and gives it
  // the account to unblock.
  const { blocked, isRequest, notice } = useApp((app) => {
    const { accountId } = conversation.contact;
    return {
      blocked: app.blocks.isBlocked(accountId) ? accountId : undefined,
      isRequest: app.requests.isRequest(accountId),
      notice: readOnlyNotice(app, conversation),
    };
  });
  // The composer needs the same two conditions as canWriteIn in banner-texts.ts: not blocked, and
  // no notice. Change them together.
  return (
    <>
      <ScheduledStrip />
      {isRequest && !blocked && !notice && (
        <div className={styles.request} data-testid="chat-request">
          <RequestNote />
          <RequestAnswers chat={conversation} />
        </div>
      )}
      {blocked ? (
        <BlockedBar accountId={blocked} />
      ) : notice ? (
        <Text as="p" className={styles.readOnly}>
          {notice}
        </Text>
      ) : (
        <Composer />
      )}
    </>
  );
}

function BlockedBar({ accountId }: { accountId: string }) {
  const { blocks } = useAppState();
  // Nothing is closed here: the bar goes once ChatBottom's selector no longer finds the account
  // blocked.
  const unblock = useAction(() => blocks.setBlocked(accountId, false));
  return (
    <div className={styles.blocked}>
      <Icon name="block" size={20} />
      <Text as="p">You blocked this :Handle. You won’t receive their messages.</Text>
      <GradientMiniButton icon="lockOpen" label="Unblock" onTap={unblock.run} />
    </div>
  );
}
