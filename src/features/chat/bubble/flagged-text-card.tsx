/*
 * Draws the card that stands in for a flagged text, with one button to show the text and, if the
 * caller allows it, one to stop the warnings in this chat. It keeps no state: the buttons only
 * call back, and the card stays until its parent no longer draws it.
 */
import { coveredText } from "#features/safety/texts/shown-words.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./flagged-text-card.module.css";

interface FlaggedTextCardProps {
  onView: () => void;
  /**
   * Undefined when the contact has no account for which to store the choice; the button is then
   * left out.
   */
  onMute?: (() => void) | undefined;
}

/** Covers a text that may hurt, until the user wants to see it. */
export function FlaggedTextCard({ onView, onMute }: FlaggedTextCardProps) {
  const device = useLang().tx(useAppState().program.platform.device.word);
  return (
    <div className={styles.card} data-testid="flagged-card">
      <GradientIcon name="shield" size={18} />
      <Text className={styles.title}>{coveredText}</Text>
      <Text className={styles.note} slots={[device]}>
        {"Checked on this device only — nothing left your {0}."}
      </Text>
      <div className={styles.choices}>
        <VelmuraCapsule
          compact
          selected
          label="View anyway"
          icon="visibility"
          onTap={onView}
          testId="flagged-view"
        />
        {onMute && (
          <VelmuraCapsule compact label="Don't warn in this chat" onTap={onMute} testId="flagged-mute" />
        )}
      </div>
    </div>
  );
}
