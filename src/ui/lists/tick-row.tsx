import type { ReactNode } from "react";
import { Icon } from "../elements/icons/icon.tsx";
import type { Words } from "../language/lang.ts";
import { Text, worded } from "../text/text.tsx";
import styles from "./tick-row.module.css";

interface TickRowProps {
  leading: ReactNode;
  /** Shown as it is written. */
  name: string;
  /** How many lines there are for the name. */
  lines?: number;
  note?: Words | undefined;
  ticked: boolean;
  /** It can't be ticked now. */
  barred?: boolean;
  tabIndex: number;
  onToggle: () => void;
  testId?: string;
}

/** One of many that the user can tick. */
export function TickRow({
  leading,
  name,
  lines = 1,
  note,
  ticked,
  barred = false,
  tabIndex,
  onToggle,
  testId,
}: TickRowProps) {
  return (
    <label className={styles.row} data-barred={barred}>
      {/* Not `disabled`, or the arrows couldn't pass it. */}
      <input
        type="checkbox"
        checked={ticked}
        aria-disabled={barred}
        tabIndex={tabIndex}
        data-testid={testId}
        onChange={() => barred || onToggle()}
      />
      {leading}
      <span className={styles.texts}>
        <Text verbatim maxLines={lines} className={styles.name}>
          {name}
        </Text>
        {note && <Text {...worded(note)} maxLines={1} className={styles.note} />}
      </span>
      <span className={styles.check}>{ticked && <Icon name="check" size={16} />}</span>
    </label>
  );
}
