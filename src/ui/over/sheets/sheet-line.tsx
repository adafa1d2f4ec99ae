/*
 * Draws one line of a sheet as a button with an icon and a label, and with a subtitle, a trailing
 * element or an on/off badge where those are given. It keeps no state: a tap only calls `onTap`,
 * and a switch changes its look when the owner passes a new `on`.
 */
import type { ReactNode } from "react";
import { GradientIcon } from "../../elements/buttons/gradient.tsx";
import { Icon, type IconName } from "../../elements/icons/icon.tsx";
import type { Words } from "../../language/lang.ts";
import { OnOffBadge } from "../../settings/switch-tile.tsx";
import { Text, worded } from "../../text/text.tsx";
import styles from "./sheet-line.module.css";

export interface SheetLineProps {
  icon: IconName;
  label: Words;
  subtitle?: Words | undefined;
  danger?: boolean | undefined;
  /** For a menu of many lines. */
  dense?: boolean;
  trailing?: ReactNode;
  /** For a line that switches something. */
  on?: boolean;
  /**
   * Set on the button itself, so the line can be neither tapped nor focused.
   */
  disabled?: boolean;
  onTap: () => void;
  testId?: string | undefined;
  /**
   * Has an effect only together with `on`. An `on` of false counts as given: the line is then a
   * switch that is off, with its badge.
   */
  badgeTestId?: string;
}

/** One thing that a sheet offers to do. */
export function SheetLine({
  icon,
  label,
  subtitle,
  danger,
  dense,
  trailing,
  on,
  disabled,
  onTap,
  testId,
  badgeTestId,
}: SheetLineProps) {
  const Sign = danger ? Icon : GradientIcon;
  return (
    <button
      type="button"
      className={styles.line}
      {...(on !== undefined && { role: "switch", "aria-checked": on })}
      data-danger={danger}
      data-dense={dense}
      data-testid={testId}
      disabled={disabled}
      onClick={onTap}
    >
      <Sign name={icon} />
      <span className={styles.texts}>
        <Text {...worded(label)} className={styles.label} />
        {subtitle && <Text {...worded(subtitle)} className={styles.subtitle} />}
      </span>
      {trailing}
      {on !== undefined && <OnOffBadge on={on} testId={badgeTestId} />}
    </button>
  );
}
