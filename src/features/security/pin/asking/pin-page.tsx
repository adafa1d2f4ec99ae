import type { ReactNode } from "react";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./pin-page.module.css";

interface PinPageProps {
  title: string;
  /** Why it is asked for. */
  text: string;
  /** The pad, and the ways round it. */
  children: ReactNode;
}

/** A whole page that asks for the PIN of the account. */
export function PinPage({ title, text, children }: PinPageProps) {
  return (
    <PageScaffold>
      <div className={styles.page}>
        <IconOrb name="pin" size={64} />
        <Text as="h1" aria-live="polite">
          {title}
        </Text>
        <Text as="p">{text}</Text>
        {children}
      </div>
    </PageScaffold>
  );
}
