import type { ReactNode } from "react";
import { Icon, type IconName } from "../elements/icons/icon.tsx";
import styles from "./icon-orb.module.css";

interface IconOrbProps {
  name: IconName;
  size: number;
  /** Warns of what can't be undone. */
  danger?: boolean;
}

/** The icon of a settings row or a card, in the middle of its place. */
export function IconOrb({ name, size, danger = false }: IconOrbProps) {
  return (
    <span className={styles.orb} data-danger={danger} style={{ width: size, height: size }}>
      <Icon name={name} size={size * 0.6} />
    </span>
  );
}

/** Around a page of settings, whose icons are white on a dark ground. */
export function SettingsIconTone({ children }: { children: ReactNode }) {
  return <div className={styles.tone}>{children}</div>;
}
