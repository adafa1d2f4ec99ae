import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./system-pill.module.css";

/** What the application itself says in a chat. */
export function SystemPill({ text }: { text: string }) {
  // Others have chosen what stands in quotation marks, and earlier versions let them close those.
  const aboutKey = text.replace(/“.*”/s, "").includes("recovery key");
  return (
    <div className={styles.pill} data-long={aboutKey || text.length > 60}>
      <GradientIcon name={aboutKey ? "key" : "timer"} size={14} />
      <Text>{text}</Text>
    </div>
  );
}
