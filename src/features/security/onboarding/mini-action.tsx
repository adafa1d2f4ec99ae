/*
 * Draws a small button with an icon and a label.
 */
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./mini-action.module.css";

interface MiniActionProps {
  icon: IconName;
  label: string;
  onTap: () => void;
}

/** One of several small ways to fill a field. */
export function MiniAction({ icon, label, onTap }: MiniActionProps) {
  // Without `type="button"`, a tap inside a form would submit it.
  return (
    <button type="button" className={styles.action} onClick={onTap}>
      <Icon name={icon} size={16} />
      <Text>{label}</Text>
    </button>
  );
}
