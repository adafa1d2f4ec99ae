/*
 * Shows each topic as a switch, and turns a flipped switch into a new list of codes. A tile knows
 * only its own topic and state, while the grid knows the list and hands the changed one to its
 * caller. Nothing is kept here, so a tile flips only when the caller passes the new codes back.
 */
import type { CSSProperties } from "react";
import { type EchoTopic, EchoTopics } from "#records/zidure/topics.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { OnOffBadge } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./topic-grid.module.css";
import { topicIcon } from "./topic-icons.ts";

interface V4TopicGridProps {
  codes: readonly string[];
  onChange: (codes: string[]) => void;
  /** Each tile's own has its topic after it. */
  testId: string;
}

/** All topics, of which any number can be on. */
export function V4TopicGrid({ codes, onChange, testId }: V4TopicGridProps) {
  return (
    <div className={styles.room}>
      <div className={styles.grid}>
        {EchoTopics.all.map((topic) => (
          <V4TopicToggle
            key={topic.code}
            topic={topic}
            on={codes.includes(topic.code)}
            onChange={(on) => {
              // Taken out first, so that no code gets in twice: with a and b on, switching on c
              // gives a, b, c, and switching off a gives b.
              const others = codes.filter((code) => code !== topic.code);
              onChange(on ? [...others, topic.code] : others);
            }}
            testId={`${testId}-${topic.code}`}
          />
        ))}
      </div>
    </div>
  );
}

interface V4TopicToggleProps {
  topic: EchoTopic;
  on: boolean;
  /**
   * Gets the state that is wanted, not the present one.
   */
  onChange: (on: boolean) => void;
  testId?: string;
}

function V4TopicToggle({ topic, on, onChange, testId }: V4TopicToggleProps) {
  return (
    <button
      type="button"
      className={styles.toggle}
      style={{ "--tone": topic.colour } as CSSProperties}
      role="switch"
      aria-checked={on}
      data-testid={testId}
      onClick={() => onChange(!on)}
    >
      <Icon name={topicIcon(topic)} size={20} />
      <Text maxLines={2}>{topic.label}</Text>
      <OnOffBadge on={on} />
    </button>
  );
}
