import type { ReactNode } from "react";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./cover.module.css";

interface CoverProps {
  icon: IconName;
  danger?: boolean;
  title: string;
  paragraphs: readonly string[];
  /** What can be done meanwhile. */
  children?: ReactNode;
}

/** Takes the whole window while this device is shut out of its account, and says why. */
export function Cover({ icon, danger = false, title, paragraphs, children }: CoverProps) {
  return (
    <main className={styles.cover}>
      <IconOrb name={icon} size={72} danger={danger} />
      <div aria-live="polite">
        <Text as="h1">{title}</Text>
        {paragraphs.map((paragraph) => (
          <Text key={paragraph} as="p">
            {paragraph}
          </Text>
        ))}
      </div>
      {children}
    </main>
  );
}
