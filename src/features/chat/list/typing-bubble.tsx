/*
 * Draws a bubble on the received side with three empty spans that the stylesheet shapes, and
 * presents it to assistive technology as a single labelled image.
 */
import { useLang } from "#ui/language/lang-scope.tsx";
import { BubbleScope } from "#ui/theme/themed.tsx";
import styles from "./typing-bubble.module.css";

/** The other side is writing. */
export function TypingBubble() {
  return (
    <BubbleScope side="received">
      <div
        className={styles.bubble}
        role="img"
        aria-label={useLang().tx("typing…")}
        data-testid="typing-bubble"
      >
        <span />
        <span />
        <span />
      </div>
    </BubbleScope>
  );
}
