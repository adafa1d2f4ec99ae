import { useRef } from "react";
import { flushSync } from "react-dom";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { focusGround } from "#ui/reach.tsx";
import { Fitted } from "#ui/text/fitted.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./recovery-words.module.css";

interface RecoveryWordsProps {
  words: readonly string[];
  revealed: boolean;
  onReveal?: () => void;
  /** What a tap does, and what to mind before it. */
  revealTitle: string;
  revealHint: string;
}

/** The recovery words with their numbers. Until the user asks for them, not one of them is there. */
export function RecoveryWords({ words, revealed, onReveal, revealTitle, revealHint }: RecoveryWordsProps) {
  const title = useLang().tx(revealTitle);
  const list = useRef<HTMLOListElement>(null);

  /** The cursor would be lost with the button. From the list, a screen reader reads out all the words, beginning with the first. */
  function reveal(): void {
    flushSync(() => onReveal?.());
    if (list.current) focusGround(list.current);
  }

  const grid = (
    <ol ref={list} className={styles.words} data-testid="recovery-words" aria-hidden={!revealed}>
      {words.map((word, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a word can be there twice, and its number is what counts
        <li key={index} data-testid={`recovery-word-${index}`}>
          <Text verbatim>{String(index + 1)}</Text>
          {revealed ? (
            <strong>
              <Fitted>
                <Text verbatim>{word}</Text>
              </Fitted>
            </strong>
          ) : (
            <span className={styles.hidden} />
          )}
        </li>
      ))}
    </ol>
  );
  if (revealed) return <div className={styles.place}>{grid}</div>;
  return (
    <div className={styles.place}>
      {grid}
      <button
        type="button"
        className={styles.veil}
        data-testid="phrase-reveal"
        disabled={!onReveal}
        onClick={reveal}
      >
        <span className={styles.card}>
          <span className={styles.title}>
            <Icon name="visibility" size={20} />
            <Text verbatim label={`${title}.`}>
              {title}
            </Text>
          </span>
          <Text className={styles.hint}>{revealHint}</Text>
        </span>
      </button>
    </div>
  );
}
