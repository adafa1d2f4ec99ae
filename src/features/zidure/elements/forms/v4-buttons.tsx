import type { MouseEventHandler } from "react";
import { Button } from "#ui/elements/buttons/buttons.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./v4-buttons.module.css";

interface V4PrimaryButtonProps {
  label: Words;
  /** Without it the button is there, but can't be used. */
  onPressed?: (() => void) | undefined;
  busy?: boolean;
  testId?: string;
}

/** What a page of the public side is for, at its end. */
export function V4PrimaryButton({ label, onPressed, busy, testId }: V4PrimaryButtonProps) {
  return (
    <Button className={styles.primary} large onTap={onPressed} busy={busy} testId={testId}>
      <Text {...worded(label)} maxLines={1} />
    </Button>
  );
}

interface V4CapsuleButtonProps extends V4PrimaryButtonProps {
  icon?: IconName;
  filled?: boolean;
  /** In a list that the arrow keys lead through. */
  tabIndex?: number;
}

export function V4CapsuleButton({
  label,
  icon,
  onPressed,
  busy,
  filled = false,
  tabIndex,
  testId,
}: V4CapsuleButtonProps) {
  return (
    <Button
      className={`${styles.pill} ${filled ? styles.filled : ""}`}
      onTap={onPressed}
      busy={busy}
      ring={{ size: 16, stroke: 2 }}
      tabIndex={tabIndex}
      testId={testId}
    >
      {icon && <Icon name={icon} size={18} />}
      <Text {...worded(label)} maxLines={1} />
    </Button>
  );
}

interface V4CapsuleProps {
  icon: IconName;
  tip: string;
  onTap?: MouseEventHandler<HTMLElement> | undefined;
  /** Stands on a picture. */
  overMedia?: boolean;
  /** What it has begun isn't done yet. */
  busy?: boolean;
  size?: number;
  testId?: string;
}

/** A round button that is only its icon. */
export function V4Capsule({
  icon,
  tip,
  onTap,
  overMedia = false,
  busy = false,
  size = 38,
  testId,
}: V4CapsuleProps) {
  return (
    <TipButton
      className={styles.round}
      style={{ width: size, height: size }}
      label={tip}
      disabled={!onTap}
      aria-disabled={busy}
      data-media={overMedia}
      data-testid={testId}
      onClick={busy ? undefined : onTap}
    >
      {busy ? (
        <ProgressRing size={Math.round(size * 0.47)} />
      ) : (
        <Icon name={icon} size={Math.round(size * 0.55)} />
      )}
    </TipButton>
  );
}

/** Begins a post. It lies above the end of a feed. */
export function V4PostFab({ onTap, testId }: { onTap: () => void; testId: string }) {
  return (
    <TipButton className={styles.floating} label="New post" data-testid={testId} onClick={onTap}>
      <Icon name="add" size={28} />
    </TipButton>
  );
}

/** Answers what is shown. It lies above the end of a thread. */
export function V4ReplyFab({ onTap, testId }: { onTap: () => void; testId: string }) {
  return (
    <button type="button" className={styles.reply} data-testid={testId} onClick={onTap}>
      <Icon name="reply" size={22} />
      <Text>Reply</Text>
    </button>
  );
}
