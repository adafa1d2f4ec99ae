/*
 * Shows topics as small coloured chips, and lets the user choose some. Both components work with
 * topic codes and take label, colour and icon from EchoTopics. The picker keeps no state: it draws
 * the codes it is given and hands a whole new list to `onChange`, so a choice shows only once the
 * caller passes that list back in.
 */
import type { CSSProperties } from "react";
import { EchoTopics } from "#records/zidure/topics.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./topic-chips.module.css";
import { topicIcon } from "./topic-icons.ts";

interface TopicChipsProps {
  codes: readonly string[];
  size?: number;
  /** With their names beside the icons. */
  labels?: boolean;
}

/** What something is about, in small. */
export function TopicChips({ codes, size = 15, labels = false }: TopicChipsProps) {
  const lang = useLang();
  // Strangers write them, and may name one twice.
  const topics = [...new Set(codes)].map(EchoTopics.byCode).filter((topic) => topic !== undefined);
  // Unknown codes have been dropped by now, so a list of nothing else draws no empty row. The hook
  // stands above this, since hooks must run in the same order at each render.
  if (topics.length === 0) return null;
  return (
    <span className={styles.chips} data-labels={labels}>
      {topics.map((topic) => (
        <span
          key={topic.code}
          className={styles.chip}
          style={{ "--tone": topic.colour, fontSize: size * 0.62 } as CSSProperties}
          data-tip={lang.tx(topic.label)}
        >
          <Icon name={topicIcon(topic)} size={size * 0.8} label={labels ? undefined : lang.tx(topic.label)} />
          {labels && <Text>{topic.label}</Text>}
        </span>
      ))}
    </span>
  );
}

const mostPicked = 3;

interface ChoiceProps {
  codes: readonly string[];
  onChange: (codes: string[]) => void;
  /** Each topic's own has its code after it. */
  testId?: string;
}

/** Chooses up to three topics for something. */
export function TopicPicker({ codes, onChange, testId = "topic" }: ChoiceProps) {
  // A chosen topic can be taken away at any time. With three chosen, a tap on a fourth doesn't
  // call `onChange` at all.
  function toggle(code: string): void {
    if (codes.includes(code)) onChange(codes.filter((one) => one !== code));
    else if (codes.length < mostPicked) onChange([...codes, code]);
  }
  return (
    <div className={styles.picker}>
      {EchoTopics.all.map((topic) => (
        <button
          key={topic.code}
          type="button"
          className={styles.pick}
          style={{ "--tone": topic.colour } as CSSProperties}
          aria-pressed={codes.includes(topic.code)}
          data-testid={`${testId}-${topic.code}`}
          onClick={() => toggle(topic.code)}
        >
          <Icon name={codes.includes(topic.code) ? "check" : topicIcon(topic)} size={16} />
          <Text>{topic.label}</Text>
        </button>
      ))}
    </div>
  );
}
