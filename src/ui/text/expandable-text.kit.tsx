/*
 * Shows an expandable text with one short sentence, and another that repeats a longer sentence
 * three times.
 */
import styles from "../kit/kit.module.css";
import { ExpandableText } from "./expandable-text.tsx";

const explanation =
  "Nobody but you and the people you write to can read what you say, and Velmura doesn't know who they are. ";

export function Explanations() {
  return (
    <div className={styles.column}>
      <ExpandableText text="A short one." />
      <ExpandableText text={explanation.repeat(3)} />
    </div>
  );
}
