import type { CSSProperties } from "react";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./choosers.module.css";

interface V4TabsProps {
  labels: readonly string[];
  selected: number;
  onSelect: (index: number) => void;
  /** One for each, or one that has the tab's index after it. */
  testId: string | readonly string[];
}

/** The tabs of a page: the chosen one is underlined. */
export function V4Tabs({ labels, selected, onSelect, testId }: V4TabsProps) {
  return (
    <div className={styles.tabs}>
      {labels.map((label, index) => (
        <button
          key={label}
          type="button"
          className={styles.tab}
          aria-pressed={index === selected}
          data-testid={typeof testId === "string" ? `${testId}-${index}` : testId[index]}
          onClick={() => onSelect(index)}
        >
          <Text maxLines={1}>{label}</Text>
        </button>
      ))}
    </div>
  );
}

interface V4SegmentedProps {
  labels: readonly Words[];
  selected: number;
  onChange: (index: number) => void;
  /** How many there are behind each label. */
  counts?: readonly number[];
  testIds?: readonly string[];
}

/** One of a few, in a single piece. */
export function V4Segmented({ labels, selected, onChange, counts = [], testIds = [] }: V4SegmentedProps) {
  const layout = { "--count": labels.length, "--selected": selected } as CSSProperties;
  return (
    <div className={styles.segmented} style={layout}>
      <span className={styles.thumb} />
      {labels.map((label, index) => (
        <button
          key={String(label)}
          type="button"
          aria-pressed={index === selected}
          data-testid={testIds[index]}
          onClick={() => onChange(index)}
        >
          <Text {...worded(label)} maxLines={1} />
          {(counts[index] ?? 0) > 0 && <V4Count count={counts[index] ?? 0} />}
        </button>
      ))}
    </div>
  );
}

interface V4SplitProps {
  /** What stands on its right. */
  right: Words;
  isRight: boolean;
  onChange: (isRight: boolean) => void;
}

/** As whom the user posts in a community. */
export function V4Split({ right, isRight, onChange }: V4SplitProps) {
  return (
    <V4Segmented
      labels={["Wave-mark", right]}
      selected={isRight ? 1 : 0}
      onChange={(index) => onChange(index === 1)}
      testIds={["v4-as-mark", "v4-as-handle"]}
    />
  );
}

interface V4FilterCapsuleProps {
  label: string;
  selected: boolean;
  onTap: () => void;
  testId?: string;
}

/** One filter among others. */
export function V4FilterCapsule({ label, selected, onTap, testId }: V4FilterCapsuleProps) {
  return (
    <button
      type="button"
      className={styles.filter}
      aria-pressed={selected}
      data-testid={testId}
      onClick={onTap}
    >
      <Text maxLines={1}>{label}</Text>
    </button>
  );
}

/** How many there are of something that waits for the user. */
export function V4Count({ count }: { count: number }) {
  return (
    <Text verbatim className={styles.count}>
      {count > 99 ? "99+" : String(count)}
    </Text>
  );
}
