import type { ReactNode } from "react";
import { Icon, type IconName } from "../elements/icons/icon.tsx";
import type { Words } from "../language/lang.ts";
import { Text, worded } from "../text/text.tsx";
import { IconOrb } from "./icon-orb.tsx";
import styles from "./panel-row.module.css";

interface PanelRowProps {
  icon: IconName;
  title: Words;
  subtitle?: Words | undefined;
  /** What holds for this computer. */
  note?: Words | undefined;
  danger?: boolean;
  /** Something here waits for the user. */
  dot?: boolean;
  /** In place of the icon. */
  leading?: ReactNode;
  /** In place of the arrow that a row has when it can be tapped. */
  trailing?: ReactNode;
  /** Something in place of the arrow that can be tapped by itself. */
  control?: ReactNode;
  onTap?: (() => void) | undefined;
  /** What it does may be done before the second half of a double click comes, which would do it again. */
  once?: boolean;
  /** In a list that the arrow keys lead through. */
  tabIndex?: number;
  testId?: string | undefined;
}

/** One row of a panel, with all that it says about itself. */
export function PanelRow({
  icon,
  title,
  subtitle,
  note,
  danger = false,
  dot = false,
  leading,
  trailing,
  control,
  onTap,
  once = false,
  tabIndex,
  testId,
}: PanelRowProps) {
  const content = (
    <>
      <span className={styles.leading}>
        {leading ?? <IconOrb name={icon} size={42} danger={danger} />}
        {dot && <span className={styles.dot} data-testid="panel-row-dot" />}
      </span>
      <span className={styles.texts}>
        <Text {...worded(title)} className={styles.title} maxLines={2} />
        {subtitle && <Text {...worded(subtitle)} className={styles.subtitle} />}
        {note && <Text {...worded(note)} className={styles.subtitle} />}
      </span>
      {trailing ??
        (onTap && !control && (
          <span className={styles.arrow} data-testid="panel-row-arrow">
            <Icon name="chevronRight" />
          </span>
        ))}
    </>
  );
  const row = onTap ? (
    <button
      type="button"
      className={`${styles.row} ${styles.tap}`}
      tabIndex={tabIndex}
      data-testid={testId}
      data-once={once || undefined}
      onClick={onTap}
    >
      {content}
    </button>
  ) : (
    <div className={styles.row} data-testid={testId}>
      {content}
    </div>
  );
  if (!control) return row;
  return (
    <div className={styles.split}>
      {row}
      {control}
    </div>
  );
}
