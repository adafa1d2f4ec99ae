import styles from "./gradient-fab.module.css";
import { Icon, type IconName } from "./icon.tsx";
import { useLang } from "./lang-scope.tsx";

interface GradientFabProps {
  icon: IconName;
  /** What it does: read out, and shown when the pointer rests on it. */
  tooltip: string;
  onTap?: (() => void) | undefined;
  testId?: string;
}

/** The main thing to do on a screen, within reach of the thumb. */
export function GradientFab({ icon, tooltip, onTap, testId }: GradientFabProps) {
  const said = useLang().tx(tooltip);
  return (
    <button
      type="button"
      className={styles.button}
      aria-label={said}
      data-tip={said}
      disabled={!onTap}
      data-testid={testId}
      onClick={onTap}
    >
      <Icon name={icon} size={26} />
    </button>
  );
}
