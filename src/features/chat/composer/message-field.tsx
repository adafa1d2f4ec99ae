import {
  type KeyboardEvent,
  type RefObject,
  type SyntheticEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tr } from "#ui/language/tr.ts";
import { useInReach } from "#ui/reach.tsx";
import { isComposing } from "#ui/text/composing.ts";
import { hasTouchKeyboard } from "#ui/text/touch-keyboard.tsx";
import { useTyping } from "#ui/text/use-typing.tsx";
import { writeText } from "#ui/text/write-text.tsx";
import { pageKeys } from "../list/list-place.ts";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import { usePaste } from "./attach/use-paste.ts";
import { takeKey } from "./field-keys.ts";
import styles from "./message-field.module.css";

/** The text of the next message. It grows to five lines. */
export function MessageField({ suggestionsId }: { suggestionsId: string }) {
  const { draft, list } = useVisitState();
  const { text, marked, recording, suggesting } = useVisit(({ draft: { mentions, text }, voice }) => ({
    text,
    marked: mentions.marked,
    // Its bar covers the field, and no key sends what nobody sees.
    recording: voice.recording,
    suggesting: mentions.items.length > 0,
  }));
  const hint = useLang().tx(tr("message_hint"));
  const field = useRef<HTMLTextAreaElement>(null);
  const paste = usePaste();
  useCursor(field);
  useLeftCursor(field);
  useTyping(field);

  // A restored draft opens scrolled to its end.
  useLayoutEffect(() => {
    field.current?.scrollTo(0, field.current.scrollHeight);
  }, []);

  // A text that wasn't typed, such as a mention, brings its own place for the cursor.
  const [begun] = useState(text);
  const inReach = useInReach();
  useLayoutEffect(() => {
    const { caret } = draft;
    // What a sheet gives, such as an emoji, is written when the cursor is back, and can be taken back then.
    if (!field.current || !inReach) return;
    writeText(field.current, text);
    if (caret !== undefined && field.current.selectionEnd !== caret)
      field.current.setSelectionRange(caret, caret);
  }, [draft, inReach, text]);

  function follow({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>): void {
    draft.type(currentTarget.value, currentTarget.selectionStart, currentTarget.selectionEnd);
  }

  /** The key that sends a text may also fire a selection event, while the field still shows that text. Ignore it. */
  function select(event: SyntheticEvent<HTMLTextAreaElement>): void {
    if (event.currentTarget.value === draft.text) follow(event);
  }

  function press(key: KeyboardEvent<HTMLTextAreaElement>): void {
    if (isComposing(key)) return;
    const { clientHeight, scrollHeight } = key.currentTarget;
    // A long text has pages of its own.
    const turns = scrollHeight <= clientHeight ? pageKeys[key.key] : undefined;
    const waits = recording && key.key === "Enter";
    if (turns && !key.shiftKey) list.turnPage(turns);
    else if (!waits && !takeKey(draft, key)) return;
    key.preventDefault();
    key.stopPropagation();
  }

  return (
    <div className={styles.field}>
      <span className={styles.copy}>{`${text}\u200b`}</span>
      <textarea
        ref={field}
        rows={1}
        dir="auto"
        autoCapitalize="sentences"
        autoComplete="off"
        tabIndex={recording ? -1 : undefined}
        enterKeyHint="send"
        placeholder={hint}
        aria-label={hint}
        aria-autocomplete="list"
        aria-controls={suggesting ? suggestionsId : undefined}
        aria-activedescendant={marked === undefined ? undefined : `${suggestionsId}-${marked}`}
        // With React's `value`, Ctrl+Z would take back single letters.
        defaultValue={begun}
        onChange={follow}
        onSelect={select}
        onKeyDown={press}
        {...paste}
      />
    </div>
  );
}

/** Focuses the field when the draft asks for it, and on opening unless an on-screen keyboard would cover the chat. */
function useCursor(field: RefObject<HTMLElement | null>): void {
  const asked = useVisit(({ draft }) => draft.focusAsked);
  const inReach = useInReach();
  const given = useRef<number>(undefined);
  // Before the next key, which would go nowhere.
  useLayoutEffect(() => {
    if (!inReach || given.current === asked) return;
    given.current = asked;
    if (asked > 0 || !hasTouchKeyboard()) field.current?.focus({ preventScroll: true });
  }, [field, asked, inReach]);
}

/**
 * What goes once it is pressed by keys, as the bars of a selection and a recording do and the way to the newest message, leaves the
 * cursor here.
 */
function useLeftCursor(field: RefObject<HTMLElement | null>): void {
  const shown = useVisit(
    ({ hits, list, selection, voice }) =>
      [selection.selecting, hits.all.length > 0, list.showJump, voice.recording].filter(Boolean).length,
  );
  const before = useRef(shown);
  useEffect(() => {
    const isLeft = shown < before.current && document.activeElement === document.body;
    before.current = shown;
    // The cursor would take along what is marked.
    const isMarked = getSelection()?.isCollapsed === false;
    if (isLeft && !isMarked && !hasTouchKeyboard()) field.current?.focus({ preventScroll: true });
  }, [field, shown]);
}
