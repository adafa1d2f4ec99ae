import {
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
  useImperativeHandle,
  useRef,
  useState,
} from "react";
import { bip39Words } from "#crypto/identity/recovery-words.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { isComposing } from "#ui/text/composing.ts";
import { Text } from "#ui/text/text.tsx";
import { phraseLength, spreadWords, wordsIn } from "./phrase-boxes.ts";
import styles from "./word-boxes.module.css";

export interface WordBoxesHandle {
  /** Puts the words of a text into the boxes, from the first one on. */
  fill(text: string): void;
  focus(box: number): void;
}

interface WordBoxesProps {
  boxes: readonly string[];
  onChange: (boxes: readonly string[]) => void;
  ref: Ref<WordBoxesHandle>;
}

/** A field for each of the recovery words. Several at once, typed or pasted, go on into the next ones. */
export function WordBoxes({ boxes, onChange, ref }: WordBoxesProps) {
  const lang = useLang();
  const fields = useRef<(HTMLInputElement | null)[]>([]);
  /** Where the user is writing. */
  const [current, setCurrent] = useState<number>();
  useImperativeHandle(ref, () => ({ fill: (text) => spread(text, 0), focus }));

  function focus(box: number): void {
    fields.current[box]?.focus();
    fields.current[box]?.select();
  }

  function spread(text: string, start: number): void {
    const { boxes: filled, next } = spreadWords(boxes, text, start);
    if (next === start) return;
    onChange(filled);
    focus(Math.min(next, phraseLength - 1));
    // Nobody is writing any more.
    if (next === phraseLength) setCurrent(undefined);
  }

  function change(box: number, text: string): void {
    setCurrent(box);
    if (/\S\s/.test(text)) spread(text, box);
    else onChange(boxes.with(box, text.trim()));
  }

  /** Spreads pasted words over the boxes. A one-line field would join those of a text with several lines. */
  function paste(event: ClipboardEvent, box: number): void {
    const text = event.clipboardData.getData("text/plain");
    if (wordsIn(text).length < 2) return;
    event.preventDefault();
    spread(text, box);
  }

  function enter(event: KeyboardEvent, box: number): void {
    if (event.key !== "Enter" || isComposing(event)) return;
    const [only, other] = suggestions;
    if (only && !other) spread(only, box);
    else if (box + 1 < phraseLength) focus(box + 1);
    else return;
    event.preventDefault();
  }

  const suggestions = current === undefined ? [] : bip39Words.suggest(boxes[current] ?? "");
  /** What may still become a word isn't wrong yet. */
  const isWrong = (text: string, box: number) =>
    !bip39Words.isWord(text) && (box !== current || (text.length > 1 && suggestions.length === 0));
  return (
    <div className={styles.place}>
      <ol className={styles.boxes}>
        {boxes.map((text, box) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the boxes stay, whatever is in them
          <li key={box} data-wrong={isWrong(text, box)}>
            <Text verbatim aria-hidden>
              {String(box + 1)}
            </Text>
            <input
              ref={(field) => {
                fields.current[box] = field;
              }}
              aria-label={lang.tx(`Word ${box + 1}`)}
              aria-invalid={isWrong(text, box)}
              value={text}
              autoCapitalize="none"
              autoComplete="off"
              autoCorrect="off"
              spellCheck={false}
              enterKeyHint={box + 1 < phraseLength ? "next" : "done"}
              onFocus={() => setCurrent(box)}
              onChange={({ target }) => change(box, target.value)}
              onPaste={(event) => paste(event, box)}
              onKeyDown={(event) => enter(event, box)}
            />
          </li>
        ))}
      </ol>
      <div className={styles.suggestions}>
        {suggestions.map((word) => (
          <button
            key={word}
            type="button"
            className={styles.suggestion}
            onClick={() => current !== undefined && spread(word, current)}
          >
            <Text verbatim>{word}</Text>
          </button>
        ))}
      </div>
    </div>
  );
}
