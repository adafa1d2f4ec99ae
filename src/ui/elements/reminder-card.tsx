import type { Words } from "../language/lang.ts";
import { Text, worded } from "../text/text.tsx";
import { TextButton } from "./buttons/buttons.tsx";
import { IconButton } from "./buttons/icon-button.tsx";
import { GlassCard } from "./cards.tsx";
import { Icon, type IconName } from "./icons/icon.tsx";
import styles from "./reminder-card.module.css";

interface ReminderCardProps {
  icon: IconName;
  /** The user has something to see to. */
  warns?: boolean;
  title?: Words;
  text: Words;
  /** What can be done about it. */
  action?: { label: Words; onTap: () => void } | undefined;
  /** Without it, the card stays for as long as what it says is true. */
  onClose?: () => void;
  testIds?: { card?: string; action?: string; close?: string };
}

/** Something to know, until the user closes it. */
export function ReminderCard({
  icon,
  warns = false,
  title,
  text,
  action,
  onClose,
  testIds = {},
}: ReminderCardProps) {
  return (
    <GlassCard inset={onClose ? "12px 6px 12px 14px" : "12px 14px"} radius={12} testId={testIds.card}>
      <div className={styles.reminder} data-warns={warns}>
        <Icon name={icon} size={20} />
        <div className={styles.texts}>
          {title && <Text {...worded(title)} as="h3" />}
          <Text {...worded(text)} as="p" />
          {action && <TextButton label={action.label} onPressed={action.onTap} testId={testIds.action} />}
        </div>
        {onClose && (
          <IconButton icon="close" size={18} label="Dismiss" data-testid={testIds.close} onClick={onClose} />
        )}
      </div>
    </GlassCard>
  );
}
