/*
 * Shows an icon and a one-line name, both scaled from one size: 12 gives text of 12 times --pt and
 * an icon of 12.5.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./circle-tag.module.css";

/** Names the circle that a chat is in. */
export function CircleTag({ name, size }: { name: string; size: number }) {
  return (
    <span className={styles.tag} style={{ fontSize: `calc(${size} * var(--pt))` }}>
      <Icon name="workspacesOutlined" size={size + 0.5} label={useLang().tx("Circle")} />
      <Text verbatim maxLines={1} className={styles.name}>
        {name}
      </Text>
    </span>
  );
}
