/*
 * Draws a Send button that is disabled and shows a progress ring for as long as its caller says
 * `busy`; it keeps no state of its own, so the caller must also end that.
 */
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import styles from "./send-button.module.css";

interface SendButtonProps {
  busy: boolean;
  onTap: () => void;
  testId: string;
}

/** Beside a line in which a post or a reply is written. */
export function SendButton({ busy, onTap, testId }: SendButtonProps) {
  return (
    <TipButton label="Send" className={styles.send} disabled={busy} data-testid={testId} onClick={onTap}>
      {busy ? <ProgressRing size={20} stroke={2} /> : <GradientIcon name="send" />}
    </TipButton>
  );
}
