import { Icon } from "./icon.tsx";
import styles from "./secure-badge.module.css";
import { Text } from "./text.tsx";

/** One line of assurance: "End-to-end encrypted call". */
export function SecureBadge({ text }: { text: string }) {
  return (
    <span className={styles.badge}>
      <Icon name="lock" size={12} />
      <Text>{text}</Text>
    </span>
  );
}
