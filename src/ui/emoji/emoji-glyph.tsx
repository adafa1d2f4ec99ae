import { Text } from "../text/text.tsx";
import styles from "./emoji-glyph.module.css";

/** One emoji, in pixels, so that it fits its place whatever size the reader's texts have. */
export function EmojiGlyph({ emoji, size }: { emoji: string; size: number }) {
  return (
    <Text verbatim className={styles.glyph} style={{ fontSize: size }}>
      {emoji}
    </Text>
  );
}
