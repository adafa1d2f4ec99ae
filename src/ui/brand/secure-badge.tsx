import { Icon } from "../elements/icons/icon.tsx";
import { Text } from "../text/text.tsx";
import styles from "./secure-badge.module.css";

/** One line of assurance: "End-to-end encrypted call". */
export function SecureBadge({ text }: { text: string }) {
  return (
    <span className={styles.badge}>
      <Icon name="lock" size={12} />
      <Text>{text}</Text>
    </span>
  );
}
