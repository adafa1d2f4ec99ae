/*
 * Draws a large icon above a line of text; both come from the caller, so it holds no state or
 * wording itself.
 */
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./nothing-posted.module.css";

/** Stands in the place of an empty list. */
export function NothingPosted({ icon, text }: { icon: IconName; text: string }) {
  return (
    <div className={styles.empty}>
      <IconOrb name={icon} size={64} />
      <Text as="p">{text}</Text>
    </div>
  );
}
