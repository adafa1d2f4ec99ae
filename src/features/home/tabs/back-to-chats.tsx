/*
 * Draws the logo as a button that brings the Chats tab to the front through `home.show`. The logo
 * has no words, so the label says where it leads; the caller chooses size and test id.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import styles from "#ui/elements/icon-button.module.css";
import { TipButton } from "#ui/over/tip-button.tsx";
import { tabs } from "../home.ts";

/** The way out of a tab that fills the window. */
export function BackToChats({ size, testId }: { size: number; testId: string }) {
  const { home } = useAppState();
  return (
    <TipButton
      className={styles.button}
      label="Back to Chats"
      data-testid={testId}
      onClick={() => home.show(tabs.chats)}
    >
      <VelmuraLogo size={size} />
    </TipButton>
  );
}
