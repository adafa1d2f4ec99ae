import { useCallback } from "react";
import type { ChatDetailProps } from "#features/chat/chat-detail-screen.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { PlaceScope } from "#ui/over/place-scope.tsx";
import { Reach } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import styles from "./detail-pane.module.css";
import { ChatPage, isPageOf } from "./home.ts";

/** The open chat: beside the list, or in a narrow window over the tabs. A rendered chat counts as read. */
export function DetailPane({ wide }: { wide: boolean }) {
  const { home } = useAppState();
  const { conversation, dropped, found, isOpen, jumpToId, replyTo } = useApp(({ pages }) => {
    const { pane, paneConversation: open } = home;
    // A page of the same chat above would overwrite its draft.
    const isAbove = pages.stack.some((page) => isPageOf(page, open));
    const conversation = isAbove ? undefined : open;
    return { ...pane, isOpen: open !== undefined, conversation };
  });
  // Not in the chat itself: one that comes back below a page would count as lying above it.
  useWayBack(isOpen, () => home.closePane());
  const id = conversation?.contact.id;
  return (
    <div
      className={styles.pane}
      hidden={!wide && !conversation}
      // The list below it isn't there for anybody then.
      role={!wide && conversation ? "main" : undefined}
      data-wide={wide}
      data-testid={id && `pane-${id}`}
    >
      {conversation ? (
        <OpenChat
          key={id}
          conversation={conversation}
          dropped={dropped}
          found={found}
          jumpToId={jumpToId}
          replyTo={replyTo}
        />
      ) : (
        <DetailPlaceholder />
      )}
    </div>
  );
}

/** Has the same way back at every width, so that the visit goes on when the width changes. */
function OpenChat(chat: ChatDetailProps) {
  const { home } = useAppState();
  const leave = useCallback(() => home.closePane(), [home]);
  return (
    <PlaceScope leave={leave}>
      <Reach covered={false} className={styles.chat}>
        <ChatPage {...chat} drafts={home.drafts} />
      </Reach>
    </PlaceScope>
  );
}

function DetailPlaceholder() {
  return (
    <div className={styles.placeholder} data-testid="detail-placeholder">
      <VelmuraLogo size={84} />
      <GradientText verbatim className={styles.name}>
        Velmura
      </GradientText>
      <Text>Select a chat to start messaging</Text>
      <div className={styles.promise}>
        <Icon name="lock" size={13} />
        <Text>End-to-end encrypted · the relay never sees your messages</Text>
      </div>
    </div>
  );
}
