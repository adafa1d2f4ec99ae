import { type RefObject, useEffect, useRef } from "react";
import { ChatDetailScreen } from "#features/chat/chat-detail-screen.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./detail-pane.module.css";

/** The chat beside the list. Don't render it when there is no room for it: a rendered chat counts as read. */
export function DetailPane() {
  const { home } = useAppState();
  const pane = useRef<HTMLDivElement>(null);
  const { conversation, jumps, jumpToId, replyTo } = useApp(({ pages }) => ({
    ...home.pane,
    jumps: home.jumps,
    // A chat page opened while the window was narrow may show the same chat, and the two would overwrite each
    // other's draft.
    conversation: pages.isOpen(ChatDetailScreen) ? undefined : home.paneConversation,
  }));
  useEffect(() => replyTo && home.settlePane("replyTo"), [home, replyTo]);
  useEffect(() => () => home.settlePane("jumpToId"), [home]);
  useEscape(pane);

  const key = conversation && ["pane", conversation.contact.id, jumpToId].filter(Boolean).join("-");
  return (
    <div ref={pane} className={styles.pane} data-chat={conversation !== undefined} data-testid={key}>
      {conversation ? (
        <ChatDetailScreen
          key={`${key}-${jumps}`}
          {...{ conversation, jumpToId, replyTo }}
          drafts={home.drafts}
        />
      ) : (
        <DetailPlaceholder />
      )}
    </div>
  );
}

/** Escape closes the chat when nothing else takes the key, and the cursor goes back to where it was in the list. */
function useEscape(pane: RefObject<HTMLElement | null>): void {
  const { home, pages } = useAppState();
  useEffect(() => {
    let cameFrom: HTMLElement | undefined;
    let ledBack = false;
    const listening = new AbortController();
    const { signal } = listening;
    const note = ({ target }: Event) => {
      const inList = target instanceof HTMLElement && pane.current?.previousElementSibling?.contains(target);
      if (inList) cameFrom = target;
    };
    // Notes whether Escape has something else to undo, before that same key closes a page or ends a selection.
    const look = () => {
      ledBack = pages.depth > 0;
    };
    const close = (event: KeyboardEvent) => {
      if (!isPlainEscape(event) || ledBack || !home.pane || pane.current?.closest("[inert]")) return;
      home.closePane();
      if (pane.current?.contains(document.activeElement)) cameFrom?.focus({ preventScroll: true });
    };
    window.addEventListener("focusin", note, { signal });
    window.addEventListener("keydown", look, { signal, capture: true });
    window.addEventListener("keydown", close, { signal });
    return () => listening.abort();
  }, [home, pages, pane]);
}

/** Ignores key repeats: a held Escape has already closed something else. */
function isPlainEscape(event: KeyboardEvent): boolean {
  const { key, altKey, ctrlKey, metaKey, shiftKey, repeat, isComposing, defaultPrevented } = event;
  return (
    key === "Escape" &&
    !(altKey || ctrlKey || metaKey || shiftKey || repeat || isComposing || defaultPrevented)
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
