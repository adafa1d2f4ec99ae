/*
 * Lays out a fixed reminder with two ways to respond, each passed straight to a callback of the
 * caller. The card keeps no state, so when it is due and whether it is still shown are both
 * decided outside.
 */
import { TextButton } from "../ui/elements/buttons.tsx";
import { GlassCard } from "../ui/elements/cards.tsx";
import { Icon } from "../ui/elements/icon.tsx";
import { IconButton } from "../ui/elements/icon-button.tsx";
import { Text } from "../ui/text/text.tsx";
import styles from "./rules-notice-card.module.css";

interface RulesNoticeCardProps {
  /**
   * Reading doesn't call `onClose` too, so a caller that wants the card gone afterwards has to see
   * to that here.
   */
  onRead: () => void;
  /**
   * The card doesn't hide itself: it stays until the caller stops rendering it.
   */
  onClose: () => void;
}

/** Reminds people of the terms, every three months. */
export function RulesNoticeCard({ onRead, onClose }: RulesNoticeCardProps) {
  return (
    <GlassCard inset="12px 6px 12px 14px" radius={9} testId="rules-notice-card">
      <div className={styles.notice}>
        <Icon name="gavel" size={20} />
        <div className={styles.texts}>
          <Text as="h3">A reminder of our rules</Text>
          <Text as="p">
            Every three months, as Indian law asks, we remind everyone: our Terms of Service and Privacy
            Policy apply to everything you send and post on Velmura. If they are broken, we may remove what
            was posted or end the access of the account responsible.
          </Text>
          <TextButton label="Read the Terms" onPressed={onRead} testId="rules-notice-read" />
        </div>
        <IconButton
          icon="close"
          size={18}
          label="Dismiss"
          data-testid="rules-notice-close"
          onClick={onClose}
        />
      </div>
    </GlassCard>
  );
}
