import { useCallback, useLayoutEffect, useRef } from "react";
import type { ChatDetailProps } from "#features/chat/chat-detail-screen.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Waiting } from "#ui/lazy-view.tsx";
import { hasTouchKeyboard } from "#ui/text/touch-keyboard.tsx";
import { useTyped } from "#ui/text/use-typing.tsx";
import styles from "./typed-ahead.module.css";

/** Takes what is typed while the code of the chat is on its way. The chat's own field finds it among the drafts. */
export function TypedAhead({ conversation, drafts }: ChatDetailProps) {
  const { id } = conversation.contact;
  const field = useRef<HTMLTextAreaElement>(null);
  const label = useLang().tx("Loading…");
  const begin = useCallback(() => {
    const { current } = field;
    if (!current) return;
    current.focus({ preventScroll: true });
    // After the draft: the browser begins before it.
    current.setSelectionRange(current.value.length, current.value.length);
  }, []);
  useLayoutEffect(() => {
    if (!hasTouchKeyboard()) begin();
  }, [begin]);
  // Whoever has tapped the chat may have a keyboard as well.
  useTyped(begin);
  return (
    <>
      <textarea
        ref={field}
        className={styles.field}
        autoComplete="off"
        enterKeyHint="send"
        aria-label={label}
        defaultValue={drafts?.get(id)?.text}
        onChange={({ currentTarget }) => drafts?.set(id, { ...drafts.get(id), text: currentTarget.value })}
      />
      <Waiting />
    </>
  );
}
