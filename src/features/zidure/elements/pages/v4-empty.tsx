/*
 * Draws an icon and a heading, with a paragraph and a button below where they are given. `Waiting`
 * uses it for a list that couldn't be loaded.
 */
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./v4-empty.module.css";

interface V4EmptyProps {
  icon: IconName;
  title: Words;
  text?: Words;
  /**
   * The button appears only with this, and `run` is called when it is pressed.
   */
  action?: { label: Words; run: () => void };
  testId?: string;
}

/** Says why there is nothing in a list, and what to do about it. */
export function V4Empty({ icon, title, text, action, testId }: V4EmptyProps) {
  return (
    <div className={styles.empty} data-testid={testId}>
      <Icon name={icon} size={44} />
      <Text {...worded(title)} as="h2" />
      {text !== undefined && <Text {...worded(text)} as="p" />}
      {action && <VelmuraButton label={action.label} onPressed={action.run} />}
    </div>
  );
}
