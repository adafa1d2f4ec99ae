/*
 * Renders a collection as one button: an avatar, the name above a subtitle, then whatever the
 * caller adds.
 */
import type { ComponentProps, ReactNode } from "react";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./saved.module.css";

/**
 * The row sets the omitted props itself; other button props, such as `onClick`, pass through to
 * the button.
 */
interface CollectionRowProps extends Omit<ComponentProps<"button">, "children" | "className" | "type"> {
  name: string;
  subtitle: Words;
  /**
   * Sits inside the button, so it can't hold a control of its own.
   */
  trailing?: ReactNode;
  testId: string;
}

/** One of the user's collections. */
export function CollectionRow({ name, subtitle, trailing, testId, ...rest }: CollectionRowProps) {
  return (
    <button type="button" className={styles.row} data-testid={testId} {...rest}>
      <InitialsAvatar size={40} focus />
      <span className={styles.texts}>
        <Text verbatim maxLines={1} className={styles.name}>
          {name}
        </Text>
        <Text {...worded(subtitle)} maxLines={1} className={styles.subtitle} />
      </span>
      {trailing}
    </button>
  );
}
