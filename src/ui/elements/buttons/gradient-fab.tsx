import { TipButton } from "../../over/notices/tip-button.tsx";
import { Icon, type IconName } from "../icons/icon.tsx";
import styles from "./gradient-fab.module.css";

interface GradientFabProps {
  icon: IconName;
  tooltip: string;
  /** Without it the button is there, but can't be used. */
  onTap?: (() => void) | undefined;
  testId?: string;
}

/** The main thing to do on a screen, within reach of the thumb. */
export function GradientFab({ icon, tooltip, onTap, testId }: GradientFabProps) {
  return (
    <TipButton
      className={styles.button}
      label={tooltip}
      disabled={!onTap}
      data-testid={testId}
      onClick={onTap}
    >
      <Icon name={icon} size={26} />
    </TipButton>
  );
}
