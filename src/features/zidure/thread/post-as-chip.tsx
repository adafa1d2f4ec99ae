import type { ReactNode } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import styles from "./thread.module.css";

interface PostAsChipProps {
  /** What others will see beside the post. */
  face: ReactNode;
  disabled: boolean;
  onTap: () => void;
}

/** Stands beside a field in which the user can write under their @handle or under their mark. */
export function PostAsChip({ face, disabled, onTap }: PostAsChipProps) {
  return (
    <TipButton
      label="Post as"
      className={styles.chip}
      disabled={disabled}
      data-testid="post-as"
      onClick={onTap}
    >
      {face}
      <Icon name="expandMore" size={18} />
    </TipButton>
  );
}
