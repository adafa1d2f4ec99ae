/*
 * Draws the text area of a post and keeps it in step with the draft. What is typed goes through
 * `follow` into the draft, which may keep less than was typed. The kept text comes back through
 * `useDraft`, and a layout effect writes it into the field, which React itself doesn't control.
 */
import { type RefObject, type SyntheticEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLang } from "#ui/language/lang-scope.tsx";
import { unitsFor } from "#ui/text/character-count.ts";
import { showCut } from "#ui/text/show-cut.ts";
import { useCutNotice } from "#ui/text/use-cut-notice.ts";
import { useOwnHeight } from "#ui/text/use-own-height.tsx";
import { useTyping } from "#ui/text/use-typing.tsx";
import { writeText } from "#ui/text/write-text.tsx";
import styles from "./composer.module.css";
import type { PostDraft } from "./post-draft.ts";
import { useDraft } from "./use-draft.ts";

interface BodyFieldProps {
  draft: PostDraft;
  field: RefObject<HTMLTextAreaElement | null>;
  /** Stands there while it is empty. */
  hint: string;
  rows?: number;
  /** Takes the cursor as soon as it is there. */
  autofocus?: boolean;
  testId: string;
}

/** The words of the post. */
export function BodyField({ draft, field, hint, rows = 4, autofocus = true, testId }: BodyFieldProps) {
  const lang = useLang();
  const { most, text } = useDraft(draft, ({ limits, text }) => ({ most: limits.chars, text }));
  useTyping(field);
  useEffect(() => {
    if (autofocus) field.current?.focus();
  }, [autofocus, field]);
  // Stays at the text of the first render, since `defaultValue` is only for the start.
  const [begun] = useState(text);
  useLayoutEffect(() => {
    const { cursor } = draft;
    if (field.current) writeText(field.current, text);
    // Comes after the text, as a new value can move the cursor.
    if (cursor !== undefined) field.current?.setSelectionRange(cursor, cursor);
  }, [draft, field, text]);
  useOwnHeight(field, text);

  const tellCut = useCutNotice((text) => draft.write(text));
  /** The text before the one that is being composed. */
  const before = useRef<string>(undefined);

  function follow({ currentTarget, nativeEvent }: SyntheticEvent<HTMLTextAreaElement>): void {
    const typed = currentTarget.value;
    // A compositionend event has no `isComposing`, so the call that ends a composition goes on to
    // the cut.
    const composing = (nativeEvent as InputEvent).isComposing;
    draft.write(typed, { composing });
    if (composing) return;
    showCut(currentTarget, draft.text);
    // `text` is still that of the last render, while `draft.text` is already what the write above
    // has kept.
    tellCut({ field: currentTarget, old: before.current ?? text, typed, kept: draft.text });
    before.current = undefined;
  }

  return (
    <textarea
      ref={field}
      className={styles.body}
      rows={rows}
      dir="auto"
      autoCapitalize="sentences"
      autoComplete="off"
      placeholder={lang.tx(hint)}
      aria-label={lang.tx(hint)}
      data-testid={testId}
      // With React's `value`, Ctrl+Z would take back single letters.
      defaultValue={begun}
      maxLength={unitsFor(most)}
      onChange={follow}
      onCompositionStart={() => {
        // Each step of composing is written to the draft, so at its end `text` would already hold
        // part of the new word.
        before.current = text;
      }}
      onCompositionEnd={follow}
    />
  );
}
