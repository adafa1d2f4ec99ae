/*
 * Sets each word as a Text of its own, in a size that is a multiple of the --pt property.
 */
import { Text } from "../text/text.tsx";
import styles from "./tagline.module.css";

/** What Velmura is, in three words. */
export function VelmuraTagline({ size }: { size: number }) {
  return (
    <p className={styles.tagline} style={{ fontSize: `calc(${size} * var(--pt))` }}>
      {["Private", "Secure", "Direct"].map((word) => (
        <Text key={word}>{word}</Text>
      ))}
    </p>
  );
}
