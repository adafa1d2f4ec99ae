/*
 * Two buttons for reacting to something. Neither keeps any state: the caller says which emoji is
 * chosen and what a tap does.
 */
import { Icon } from "../elements/icons/icon.tsx";
import { TipButton } from "../over/notices/tip-button.tsx";
import { EmojiGlyph } from "./emoji-glyph.tsx";
import styles from "./reaction-buttons.module.css";

interface ReactionChipProps {
  emoji: string;
  /**
   * Left out, it counts as false, and the button still tells screen readers that it can be
   * pressed.
   */
  chosen?: boolean;
  onTap: () => void;
}

/** An emoji to react with, above a picture. */
export function ReactionChip({ emoji, chosen = false, onTap }: ReactionChipProps) {
  return (
    <button type="button" className={styles.chip} aria-pressed={chosen} onClick={onTap}>
      <EmojiGlyph emoji={emoji} size={22} />
    </button>
  );
}

/** Leads to all the other emoji. */
export function ReactionPlus({ compact = false, onTap }: { compact?: boolean; onTap: () => void }) {
  // Compact reduces the icon from 26 to 22 and is passed on as a data attribute.
  return (
    <TipButton
      className={styles.plus}
      data-compact={compact}
      data-testid="react-plus"
      label="More reactions"
      onClick={onTap}
    >
      <Icon name="add" size={compact ? 22 : 26} />
    </TipButton>
  );
}
