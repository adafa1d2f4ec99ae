import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./composer.module.css";

/** Says that what is being written is too long for a clip. */
export function V4FormNote() {
  return (
    <div className={styles.note} data-testid="v4-form-note">
      <Icon name="menuBook" size={16} />
      <Text>Longer than a Clip: this will be posted in Chapters.</Text>
    </div>
  );
}
