/*
 * Draws the two kinds of row in the chat list: a chat with its current state, and a chat found by
 * a search in its messages. ChatRow gets its wording and flags from `rowFacts` and adds the
 * gestures around them: tap, long press, swipe and drop. Opening goes through `home.openPane`,
 * with or without something to bring along, such as a message to reply to or dropped files.
 * ContentHitRow is simpler: it has no swipe or menu and opens the chat with its matches.
 */
import { type MouseEvent, memo, useEffect } from "react";
import { ChatDropZone } from "#features/chat/composer/attach/chat-drop-zone.tsx";
import { showChatActions } from "#features/chat/menu/chat-actions-sheet.tsx";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { CircleTag } from "#features/people/circles/circle-tag.tsx";
import { openHandleAvatar } from "#features/people/pictures/open-avatar.ts";
import { coveredText } from "#features/safety/texts/shown-words.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { HandleName } from "#ui/avatars/handle-name.tsx";
import { useAppWithPresence } from "#ui/avatars/use-presence.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { useHoldsRow } from "#ui/lists/held-row.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Match, Section } from "../chat-list.ts";
import styles from "./chat-row.module.css";
import { asLine, rowFacts } from "./row-facts.ts";
import { SwipeRow } from "./swipe-row.tsx";

/**
 * `section` decides what a swipe does. `tabIndex` comes from the list and goes to the button, so
 * the list can keep a single tab stop.
 */
interface ChatRowProps {
  chat: Conversation;
  section: Section;
  tabIndex: number;
  showCircleTag?: boolean;
}

/** One chat: who it is with, and how it stands. */
export const ChatRow = memo(function ChatRow({
  chat,
  section,
  tabIndex,
  showCircleTag = true,
}: ChatRowProps) {
  // The memo only spares renders caused by the parent. Changes in the app reach the row through
  // the hook that calls `rowFacts`.
  const here = usePlace();
  const lang = useLang();
  const { accountId } = chat.contact;
  const row = useAppWithPresence(accountId, (app) => rowFacts(app, chat, lang));
  const press = useLongPress(() => attempt(here, () => showChatActions(here, chat)));
  const { official, online, selected, starred, unread, verified } = row;
  // The cursor comes back here from the chat.
  useHoldsRow(selected);

  // Tells the presence polling that this row is on screen. What `presenceRowShown` returns is
  // handed to React as the cleanup, so it runs when the row goes or its account changes. A chat
  // without an `accountId` has nobody to poll for.
  const { polls } = here.app.presence;
  useEffect(() => (accountId ? polls.presenceRowShown(accountId) : undefined), [polls, accountId]);

  // Shared by the tap, the drop and a reply from the picture; they differ only in `how`.
  function open(how?: { replyTo: Message } | { dropped: Transferred }): void {
    const { home, readMarks } = here.app;
    home.openPane(chat, how);
    // Marks the chat as read only if the pane really shows it after the call. Without this check,
    // unread messages could be marked though the user never got to see them.
    if (home.paneConversation === chat) readMarks.markRead(chat);
  }

  /** Opens the chat, or its picture: a button can't hold another. The keyboard reaches the picture from the header of the chat. */
  function tap({ detail, target }: MouseEvent): void {
    // The avatar is a span inside the button, so its clicks arrive here too. `closest` also
    // catches a click on anything nested in the avatar. A reply begun from the picture comes back
    // through `open`.
    if ((target as Element).closest("[data-avatar]"))
      attempt(here, () => openHandleAvatar(here, chat, (replyTo) => open({ replyTo })));
    else {
      // A mouse click has a `detail` of 1 or more and ends here. One made with Enter has 0, and
      // moves the cursor on to the draft of this chat.
      open();
      // Keys and screen readers click without a count. Where the chat is open already, nothing else follows.
      if (detail === 0) here.app.home.drafts.focus(row.id);
    }
  }

  // The swipe is outermost, then the drop zone, then the button. On the second line "texting"
  // takes the place of "Online", while `line2` stays after either. For somebody online whose row
  // shows the last seen, `line2` is empty, so "Online" stands alone.
  return (
    <SwipeRow chat={chat} section={section}>
      <ChatDropZone conversation={chat} onDrop={(dropped) => open({ dropped })}>
        <button
          type="button"
          className={styles.row}
          tabIndex={tabIndex}
          aria-current={selected}
          data-chat={row.id}
          onClick={tap}
          {...press}
        >
          <HoverBand selected={selected} />
          <span className={styles.avatar} data-avatar>
            <Avatar of={chat} size={46} showsOnline />
          </span>
          <span className={styles.lines}>
            <span className={styles.first}>
              <HandleName official={official} starred={starred} verified={verified} size={15} gap={5}>
                <Text verbatim maxLines={1} className={styles.name} data-official={official}>
                  {row.name}
                </Text>
              </HandleName>
              {row.time && (
                <Text verbatim className={styles.time} data-unread={unread > 0}>
                  {row.time}
                </Text>
              )}
            </span>
            <span className={styles.second}>
              {row.call && (
                <span className={styles.call}>
                  <Icon name={row.callHasVideo ? "videocam" : "call"} size={12} />
                  <Text>{row.call}</Text>
                </span>
              )}
              {row.typing && <Text className={styles.typing}>texting</Text>}
              {!row.typing && online && <Text className={styles.online}>Online</Text>}
              <Text verbatim maxLines={1} className={styles.said} data-testid={`chat-line2-${row.id}`}>
                {row.line2}
              </Text>
              {showCircleTag && row.circle !== undefined && <CircleTag name={row.circle} size={10.5} />}
              {unread > 0 && <Count of={unread} label="{0} unread" />}
              {row.muted && <Icon name="notificationsOff" size={15} label={lang.tx("Muted")} />}
            </span>
          </span>
        </button>
      </ChatDropZone>
    </SwipeRow>
  );
});

/** A chat that is listed for what was written in it. */
export function ContentHitRow({ chat, found, tabIndex }: Match & { tabIndex: number }) {
  // `found` must hold at least one message; the cast hides an empty list from the type checker.
  // The first match is the one shown and checked for covering, and the others only add to the
  // count.
  const message = found[0] as Message;
  const { home } = useAppState();
  const { isCovered, name } = useApp(({ contacts, safety }) => ({
    isCovered: safety.texts.shouldBlurAbusive(chat.contact.accountId, message),
    name: contacts.contactDisplay(chat.contact),
  }));
  // A covered message shows a fixed text of the app, which is to be translated, so `verbatim` is
  // off for it. Otherwise the message's own text is shown, or the name of its media when the text
  // is empty. The count appears from two matches on.
  return (
    <button
      type="button"
      className={styles.hit}
      tabIndex={tabIndex}
      data-chat={chat.contact.id}
      data-testid={`match-${chat.contact.id}`}
      onClick={() => home.openPane(chat, { found })}
    >
      <HoverBand selected={false} />
      <Avatar of={chat} size={44} />
      <span className={styles.lines}>
        <span className={styles.first}>
          <Text verbatim maxLines={1} className={styles.name}>
            {name}
          </Text>
        </span>
        <span className={styles.second}>
          <Text verbatim={!isCovered} maxLines={1}>
            {isCovered ? coveredText : asLine(message.text || (withoutBidi(message.mediaName) ?? ""))}
          </Text>
        </span>
      </span>
      {found.length > 1 && <Count of={found.length} label="{0} matches" />}
    </button>
  );
}

/**
 * The selected row gets a bar in place of the hover band, never both.
 */
function HoverBand({ selected }: { selected: boolean }) {
  if (!selected) return <span className={styles.hover} data-testid="chat-row-hover" />;
  return (
    <span className={styles.selected}>
      <span data-testid="chat-row-selected-bar" />
    </span>
  );
}

/**
 * Shows the bare number and gives screen readers the whole phrase: with `of` 3 and "{0} unread"
 * they get "3 unread", in the user's language.
 */
function Count({ of, label }: { of: number; label: string }) {
  return (
    <Text verbatim className={styles.count} label={useLang().tx(label, of)}>
      {String(of)}
    </Text>
  );
}
