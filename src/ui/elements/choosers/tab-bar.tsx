import type { ReactNode } from "react";
import { TipButton } from "../../over/notices/tip-button.tsx";
import styles from "./tab-bar.module.css";

export interface VelmuraTabItem {
  /** Draws its icon in the colour around it. */
  glyph: (selected: boolean) => ReactNode;
  /** Read out, and shown when the pointer rests on it. */
  label: string;
  /** Puts a mark on the icon. */
  badge?: (icon: ReactNode) => ReactNode;
  testId: string;
}

interface VelmuraTabBarProps {
  items: readonly VelmuraTabItem[];
  selected: number;
  onSelect: (index: number) => void;
}

/** Leads from one main screen to the next, at the bottom of a narrow window. */
export function VelmuraTabBar({ items, selected, onSelect }: VelmuraTabBarProps) {
  return (
    <nav className={styles.bar} data-testid="tab-bar">
      {items.map(({ glyph, label, badge = (icon) => icon, testId }, index) => {
        const here = index === selected;
        return (
          <TipButton
            key={testId}
            className={styles.tab}
            label={label}
            aria-current={here ? "page" : undefined}
            data-testid={testId}
            onClick={() => onSelect(index)}
          >
            <span className={styles.dot} data-testid={here ? "tab-dot" : undefined} />
            <span className={styles.icon}>{badge(glyph(here))}</span>
          </TipButton>
        );
      })}
    </nav>
  );
}
