/*
 * Fills a `ReminderCard` with the fixed words of the rules notice and passes the two callbacks on.
 * It has no state and knows no dates: whoever draws it decides when it is due.
 */
import { ReminderCard } from "#ui/elements/reminder-card.tsx";

interface RulesNoticeCardProps {
  /**
   * Runs on "Read the Terms". It doesn't close the card by itself.
   */
  onRead: () => void;
  onClose: () => void;
}

/** Reminds people of the terms, every three months. */
export function RulesNoticeCard({ onRead, onClose }: RulesNoticeCardProps) {
  return (
    <ReminderCard
      icon="gavel"
      title="A reminder of our rules"
      text="Every three months, as Indian law asks, we remind everyone: our Terms of Service and Privacy Policy apply to everything you send and post on Velmura. If they are broken, we may remove what was posted or end the access of the account responsible."
      action={{ label: "Read the Terms", onTap: onRead }}
      onClose={onClose}
      testIds={{ card: "rules-notice-card", action: "rules-notice-read", close: "rules-notice-close" }}
    />
  );
}
