/*
 * Renders one sent bubble for each of four messages, from a single word to two sentences, all with
 * the same time as footer, to compare where it lands.
 */
import { BubbleScope } from "../theme/themed.tsx";
import styles from "./inline-footer-text.kit.module.css";
import { InlineFooterText } from "./inline-footer-text.tsx";
import { Text } from "./text.tsx";

/**
 * Each text is also its bubble's React key, so no two may be alike.
 */
const messages = [
  "Yes",
  "The kettle is on, and the good",
  "The kettle is on, and the good biscuits are",
  "The kettle is on, and the good biscuits are where they always are. Come over.",
];

export function InlineFooters() {
  return (
    <div className={styles.messages}>
      {messages.map((message) => (
        <BubbleScope key={message} side="sent">
          <div className={styles.bubble}>
            <InlineFooterText footer={<Text className={styles.time}>21:05</Text>}>
              <Text>{message}</Text>
            </InlineFooterText>
          </div>
        </BubbleScope>
      ))}
    </div>
  );
}
