import type { Words } from "#ui/language/lang.ts";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./identity.module.css";

interface CommunityTypeCardProps {
  /** All cards that exclude each other have the same one. */
  group: string;
  selected: boolean;
  title: Words;
  text: Words;
  onTap: () => void;
  testId?: string;
}

/** One of the kinds that a community can have. */
export function CommunityTypeCard({ group, selected, title, text, onTap, testId }: CommunityTypeCardProps) {
  return (
    <label className={styles.type} data-selected={selected} data-testid={testId}>
      <input type="radio" name={group} checked={selected} onChange={onTap} />
      <span className={styles.typeTexts}>
        <Text {...worded(title)} className={styles.typeTitle} />
        <Text {...worded(text)} className={styles.typeText} />
      </span>
      <SettingsRadioMark selected={selected} />
    </label>
  );
}
