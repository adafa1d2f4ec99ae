import type { ReactNode } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./tools.module.css";

interface ToolRowProps {
  leading: ReactNode;
  title: Words;
  /** The title stands for something that isn't known here. */
  unknown?: boolean;
  lines?: readonly string[];
  /** How many wait behind it, and the like. */
  after?: ReactNode;
  onTap?: (() => void) | undefined;
  /** What can be tapped by itself. */
  control?: ReactNode;
  tabIndex?: number | undefined;
  testId?: string;
}

/**
 * One line of a list on the pages of tools. `lines` are in the user's language already. The cursor comes to the line before its
 * control, so that a second press of Enter does nothing to the next one.
 */
export function ToolRow({
  leading,
  title,
  unknown = false,
  lines = [],
  after,
  onTap,
  control,
  tabIndex,
  testId,
}: ToolRowProps) {
  const content = (
    <>
      <span className={styles.leading}>{leading}</span>
      <span className={styles.texts}>
        <Text {...worded(title)} maxLines={1} className={styles.name} data-unknown={unknown} />
        {lines.map((line) => (
          <Text key={line} verbatim className={styles.quiet}>
            {line}
          </Text>
        ))}
      </span>
      {after}
      {onTap && !control && <Icon name="chevronRight" size={22} />}
    </>
  );
  return (
    <div className={styles.line} data-testid={testId}>
      {onTap ? (
        <button type="button" className={`${styles.row} ${styles.tap}`} tabIndex={tabIndex} onClick={onTap}>
          {content}
        </button>
      ) : (
        <div className={styles.row} tabIndex={tabIndex}>
          {content}
        </div>
      )}
      {control}
    </div>
  );
}
