import { type RefObject, type SyntheticEvent, useEffect, useLayoutEffect } from "react";
import { useLang } from "#ui/language/lang-scope.tsx";
import styles from "./composer.module.css";
import type { PublicDraft } from "./public-draft.ts";
import { useDraft } from "./use-draft.ts";

interface BodyFieldProps {
  draft: PublicDraft;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** The words of the post. */
export function BodyField({ draft, field }: BodyFieldProps) {
  const lang = useLang();
  const text = useDraft(draft, ({ text }) => text);
  const hint = lang.tx(draft.options.quote ? "Add a note" : "What's happening?");
  useEffect(() => field.current?.focus(), [field]);
  // The browser puts the cursor at the end of a text that wasn't typed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the browser moves the cursor with each new text
  useLayoutEffect(() => {
    if (draft.cursor !== undefined) field.current?.setSelectionRange(draft.cursor, draft.cursor);
  }, [draft, field, text]);

  function follow({ currentTarget, nativeEvent }: SyntheticEvent<HTMLTextAreaElement>): void {
    draft.write(currentTarget.value, { composing: (nativeEvent as InputEvent).isComposing });
  }

  return (
    <textarea
      ref={field}
      className={styles.body}
      rows={4}
      dir="auto"
      autoCapitalize="sentences"
      placeholder={hint}
      aria-label={hint}
      data-testid="v4-post-body"
      value={text}
      onChange={follow}
      onCompositionEnd={follow}
    />
  );
}
