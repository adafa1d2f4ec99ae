/*
 * Draws one message, or one album, as a row of the chat. `Bubble` first settles the kind of row: a
 * sign-in card, a system pill, or a bubble with its menu button, quick icons, reactions and retry
 * button. `Frame` fills the bubble with marks, body, text, link card and footer, and carries the
 * tap and press handlers. What is deleted, flagged or to be viewed once is held back by a
 * condition at each part, not in one place, so a new part needs its own.
 */
import { memo } from "react";
import { SharedProfileCard } from "#features/cards/contact/shared-profile-card.tsx";
import { SharedPostCard } from "#features/cards/post/shared-post-card.tsx";
import { WebSigninCard } from "#features/people/website/web-signin-card.tsx";
import { webSigninSid4 } from "#features/people/website/web-signin-message.ts";
import type { LinkPreview } from "#records/cards/link-preview.ts";
import type { Conversation } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import { reactionLabel } from "#records/reactions.ts";
import { isExpired } from "#records/relay-retention.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { calendarDays } from "#ui/language/time-labels.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import { BubbleScope } from "#ui/theme/themed.tsx";
import { LinkCard } from "../link-card.tsx";
import { useChatPlace } from "../visit-scope.tsx";
import { showActions } from "./actions/menu/action-sheet.tsx";
import { QuickIcons } from "./actions/menu/quick-icons.tsx";
import { SwipeWrap } from "./actions/swipe-wrap.tsx";
import { Body, framingOf, showsText } from "./bodies.tsx";
import styles from "./bubble.module.css";
import type { BubbleProps } from "./bubble-props.ts";
import { FlaggedTextCard } from "./flagged-text-card.tsx";
import { Footer } from "./footer.tsx";
import { useFrameGestures } from "./frame-gestures.ts";
import { Marks } from "./marks.tsx";
import { SystemPill } from "./system-pill.tsx";
import { MentionText } from "./text/mention-text.tsx";
import { openExternalLink } from "./text/open-link.ts";

/** One row of a conversation. It follows its messages by itself, so the list needn't draw it again for them. */
export const Bubble = memo(function Bubble(row: BubbleProps) {
  const { conversation, message, album, selecting } = row;
  const here = useChatPlace();
  // A lone message counts as an album of one, so reactions, the stuck check and the retry have one
  // path. For an album, `message` still supplies the id, the side and the deleted state of the
  // row.
  const items = album ?? [message];
  // Selects everything that can change how the bubble looks. Keep it cheap: hundreds of these run on every change.
  const { stuck } = useApp(({ chatHistory, clock, outbox }) => {
    const time = chatHistory.orderTime(message);
    // The time itself stays out of the result, as it would differ at nearly every run and draw the
    // bubble each time. Only what it decides goes in: whether the message is from today and
    // whether it has expired.
    const now = clock.now();
    return {
      rev: album?.reduce((sum, { rev }) => sum + rev, 0) ?? message.rev,
      time,
      today: calendarDays(time, now) === 0,
      expired: isExpired(conversation, message, now),
      stuck: items.some((one) => outbox.outboxStuck(one)),
    };
  });
  const { deleted, id, mine, system, text } = message;
  const host = here.app.program.build.hosts.web;
  const sid4 = webSigninSid4(message);
  // The early returns stand below the hooks, because React needs the same hooks to run at every
  // draw. A sign-in message is caught first, so it gets its card even if it is also marked as a
  // system message.
  if (sid4) return <WebSigninCard here={here} message={message} sid4={sid4} />;
  if (system) return <SystemPill text={text} />;
  // A deleted message shows no reactions, even if its record still holds some. The empty string
  // also turns off `data-reacted` and the strip under the bubble.
  const reactions = deleted ? "" : reactionLabel(items);
  return (
    <div className={styles.row} data-testid={`bubble-${id}`}>
      <SwipeWrap target={row}>
        <div className={mine ? styles.sent : styles.received}>
          <div className={styles.line}>
            <div
              className={styles.host}
              data-menu-place
              data-reacted={reactions !== ""}
              data-inline={showsText(message, host)}
            >
              <BubbleScope side={mine ? "sent" : "received"}>
                <Frame here={here} row={row} />
              </BubbleScope>
              {!deleted && !selecting && (
                <TipButton
                  label="Message menu"
                  // Enter on the message opens it too.
                  tabIndex={-1}
                  className={styles.chevron}
                  data-testid={`bubble-chevron-${id}`}
                  onClick={() => showActions(here, row)}
                >
                  <Icon name="expandMore" size={14} />
                </TipButton>
              )}
            </div>
            {!deleted && <QuickIcons target={row} />}
          </div>
          {reactions && (
            <Text verbatim maxLines={1} className={styles.reactions}>
              {reactions}
            </Text>
          )}
          {stuck && (
            <button
              type="button"
              className={styles.stuck}
              data-testid={`not-sent-${id}`}
              onClick={() => attempt(here, () => tryAgain(here, row.conversation, items))}
            >
              <Icon name="errorOutline" size={15} />
              <Text>Not sent · Try again</Text>
            </button>
          )}
        </div>
      </SwipeWrap>
    </div>
  );
});

/**
 * Sends every item of the row through the outbox's retry, not just the stuck ones, and leaves it
 * to `retryStuck` what to do with each.
 */
async function tryAgain(
  { app }: Place,
  conversation: Conversation,
  items: readonly Message[],
): Promise<void> {
  // Made once per tap, so all items share it. Made inside the `map`, it would give each item a
  // batch of its own.
  const batch = MediaAlbum.newId();
  // The retries run side by side. If one fails, the promise rejects at once and `attempt` gets the
  // error, while the others carry on.
  await Promise.all(items.map((one) => app.outbox.retryStuck(conversation, one, batch)));
}

/**
 * Picks the card by what the address can be parsed as: a post first, then a profile, and a plain
 * link card for everything else. The tap does the same in all three.
 */
function SharedCard({ preview, onTap }: { preview: LinkPreview; onTap: () => void }) {
  const { hosts } = useAppState().program.build;
  const post = VelmuraPostLink.tryParse(preview.url, hosts.web);
  if (post) return <SharedPostCard preview={preview} link={post} onTap={onTap} />;
  const profile = VelmuraProfileLink.tryParse(preview.url, hosts.web);
  if (profile) return <SharedProfileCard preview={preview} link={profile} onTap={onTap} />;
  return <LinkCard preview={preview} onTap={onTap} />;
}

function Frame({ here, row }: { here: Place; row: BubbleProps }) {
  const { message, conversation, album, highlighted, searchHit } = row;
  // A preview repeats what the message says, so it is held back below for deleted, view-once and
  // flagged messages alike.
  const { deleted, linkPreview, viewOnce } = message;
  // Built once and placed in one spot at most: at the text if that is shown inline, otherwise
  // below the content.
  const footer = <Footer conversation={conversation} message={message} album={album} />;
  const { accountId } = conversation.contact;
  const flagged = useApp(({ safety }) => safety.texts.shouldBlurAbusive(accountId, message));
  // A flagged text doesn't count as inline. That takes the words out of the bubble and moves the
  // footer below the covering card.
  const inline = showsText(message, here.app.program.build.hosts.web) && !flagged;
  // With "card" framing and no inline text, no footer is drawn at all, so such a body has to show
  // time and status itself, as `VoiceBody` does.
  const framing = framingOf(message);
  return (
    <div
      className={styles.frame}
      data-kind={message.mediaKind}
      data-framing={framing}
      data-album={album !== undefined}
      data-highlighted={highlighted}
      data-hit={searchHit}
      {...useFrameGestures(here, row)}
    >
      <div className={styles.marks}>
        <Marks {...row} />
      </div>
      <Body {...row} />
      {flagged && (
        <FlaggedTextCard
          onView={() => here.app.safety.texts.revealFlagged(message.id)}
          onMute={
            accountId ? () => attempt(here, () => here.app.chatSettings.muteSafetyChat(accountId)) : undefined
          }
        />
      )}
      {inline && <MentionText message={message} conversation={conversation} footer={footer} />}
      {linkPreview && !deleted && !viewOnce && !flagged && (
        <SharedCard preview={linkPreview} onTap={() => openExternalLink(here, linkPreview.url, message)} />
      )}
      {!inline && framing !== "card" && <div className={styles.below}>{footer}</div>}
    </div>
  );
}
