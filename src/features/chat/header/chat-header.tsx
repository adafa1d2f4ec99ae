/*
 * Draws the bar at the top of a chat: picture, name with its marks and timer, a line below it, and
 * the buttons for calls and the menu. ChatHeader takes the conversation from the visit and hands
 * it to Title, which reads the rest from the app through hooks, so the header keeps no state of
 * its own. The picture and the lines beside it are separate buttons, and both run their action
 * through attempt with the place of the chat.
 */
import type { ReactNode } from "react";
import { GroupCallButtons } from "#features/calls/group/screen/group-call-banner.tsx";
import { CallButtons } from "#features/calls/screen/call-buttons.tsx";
import { showGroupInfoSheet } from "#features/groups/screens/show-group-screens.ts";
import { disappearLabel } from "#features/messaging/chats/disappearing.ts";
import { subtitleOf } from "#features/people/presence/subtitle.ts";
import type { Conversation } from "#records/conversation.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { HandleName } from "#ui/avatars/handle-name.tsx";
import { useAppWithPresence } from "#ui/avatars/use-presence.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Fitted } from "#ui/text/fitted.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useTwoPane } from "#ui/two-pane.tsx";
import { useSetting } from "#ui/use-setting.ts";
import { ChatMenuButton } from "../menu/chat-menu-button.tsx";
import { onMenu } from "../menu/on-menu.ts";
import { useChatPlace, useVisitState } from "../visit-scope.tsx";
import styles from "./chat-header.module.css";
import { openContactDetail } from "./open-contact-detail.ts";

/** Whom the chat is with, and its menu. */
export function ChatHeader() {
  // The toggle for the list is given only in a window with two panes. Otherwise leading stays
  // undefined, which leaves that spot to the app bar.
  const { conversation } = useVisitState();
  return (
    <VelmuraAppBar
      tall
      home={false}
      leading={useTwoPane() ? <ListToggle /> : undefined}
      title={<Title conversation={conversation} />}
      actions={
        <>
          <CallButtons conversation={conversation} />
          <GroupCallButtons conversation={conversation} />
          <ChatMenuButton />
        </>
      }
      testId="chat-header"
    />
  );
}

/** Hides or shows the list of chats. This stands where a narrow window has the way back to it. */
function ListToggle() {
  // The value is a setting, not state of this component, so it isn't tied to the chat that is
  // open.
  const [hidden, setHidden] = useSetting("desktopListHidden");
  return (
    <IconButton
      icon={hidden ? "chevronRight" : "chevronLeft"}
      size={24}
      label={hidden ? "Show the chat list" : "Hide the chat list"}
      onClick={() => setHidden(!hidden)}
    />
  );
}

/**
 * The name shown is looked up through contacts, not taken from the conversation as it stands.
 * Verified and official go by the account, while the timer and the star go by the contact's id.
 */
function Title({ conversation }: { conversation: Conversation }) {
  const { name, timer, official, verified, starred } = useApp((app) => {
    const { contact } = conversation;
    return {
      name: app.contacts.contactDisplay(contact),
      timer: app.disappearing.disappearForId(contact.id),
      official: app.contacts.isOfficial(contact.accountId),
      verified: app.peerKeys.isVerified(contact.accountId),
      starred: app.chatSettings.isStarred(contact.id),
    };
  });
  const lang = useLang();
  // Kept apart from the values above, as this line depends on presence too and needs the hook that
  // follows it.
  const subtitle = useAppWithPresence(conversation.contact.accountId, (app) =>
    subtitleOf(app, conversation, lang),
  );
  // What tells apart people who look alike stands at the end, where a narrow window would cut it off.
  const [, called = name, apart] = /^(.+) (\([0-9a-f]{6}\))$/.exec(name) ?? [];
  // For "Ann Lee (0a1b2c)", called is "Ann Lee" and apart is "(0a1b2c)". They are drawn as two
  // texts, so that a long name can be shortened without touching the letters. A name that doesn't
  // end in six small hexadecimal digits in brackets fails the match: the empty list then leaves
  // called as the whole name and apart undefined, and no second text is drawn.
  return (
    <span className={styles.title}>
      <Picture />
      <Lines>
        <span className={styles.nameLine}>
          <HandleName verified={verified} starred={starred} official={official} size={15} gap={5}>
            <Text verbatim maxLines={1} className={styles.name} data-official={official}>
              {called}
            </Text>
          </HandleName>
          {apart && (
            <Text verbatim maxLines={1} className={styles.name}>
              {apart}
            </Text>
          )}
          {timer > 0 && (
            <span className={styles.timer}>
              <Icon name="timer" size={14} />
              <Text>{disappearLabel(timer)}</Text>
            </span>
          )}
        </span>
        {subtitle && (
          <Fitted from="start">
            <Text {...worded(subtitle)} className={styles.subtitle} data-online={subtitle === "Online"} />
          </Fitted>
        )}
      </Lines>
    </span>
  );
}

/**
 * Stands beside Lines and not within it, since HTML allows no button inside a button. A tap goes
 * through onMenu as "avatar", so what it does is decided there along with the menu's other
 * entries.
 */
function Picture() {
  const here = useChatPlace();
  const visit = useVisitState();
  return (
    <TipButton
      className={styles.picture}
      label="Profile photo"
      data-testid="chat-header-avatar"
      onClick={() => attempt(here, () => onMenu(here, visit, "avatar"))}
    >
      <Avatar of={visit.conversation} size={36} showsOnline />
    </TipButton>
  );
}

/** The name and what stands below it. They lead to the info of a group, or else to the contact's page. */
function Lines({ children }: { children: ReactNode }) {
  // Both ways of opening need the place, and the contact's page is given the whole visit where the
  // group's sheet needs only the conversation.
  const here = useChatPlace();
  const visit = useVisitState();
  const { conversation } = visit;
  const open = () =>
    conversation.group ? showGroupInfoSheet(here, conversation) : openContactDetail(here, visit);
  // Since all of this is one button, its children are spans and texts rather than blocks. Only a
  // group announces a dialog, because its info opens as a sheet. The description says where the
  // button leads, as its text is just the name and the line below.
  return (
    <button
      type="button"
      className={styles.opens}
      aria-haspopup={conversation.group && "dialog"}
      aria-description={useLang().tx(conversation.group ? "Group info" : "Contact info")}
      data-testid="chat-header-name"
      onClick={() => attempt(here, open)}
    >
      {children}
    </button>
  );
}
