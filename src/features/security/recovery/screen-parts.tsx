/*
 * Draws two parts for the recovery screens: a card with an optional icon and action in its heading
 * line, and an alert for what went wrong. Both take their text as Words and keep no state.
 */
import type { ReactNode } from "react";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./recovery-screens.module.css";

interface HeadedCardProps {
  icon?: IconName | undefined;
  title: Words;
  /** Beside the title. */
  action?: ReactNode;
  children: ReactNode;
}

export function HeadedCard({ icon, title, action, children }: HeadedCardProps) {
  return (
    <SurfaceCard inset={16}>
      <div className={styles.card}>
        <div className={styles.heading}>
          {icon && <GradientIcon name={icon} size={22} />}
          <Text as="h3" {...worded(title)} />
          {action}
        </div>
        {children}
      </div>
    </SurfaceCard>
  );
}

export function Problem({ text }: { text: Words | undefined }) {
  // Only undefined hides the alert, so a screen can pass its problem state as it is. An empty
  // string would still draw the box.
  if (text === undefined) return null;
  return (
    <div className={styles.problem} role="alert">
      <Icon name="error" size={20} />
      <Text {...worded(text)} />
    </div>
  );
}
