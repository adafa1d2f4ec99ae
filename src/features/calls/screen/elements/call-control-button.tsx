import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./call-control-button.module.css";

/** Available and off; switched on; ends or stops something; not available; waits for an answer. */
type CallControlTone = "plain" | "on" | "danger" | "locked" | "pending";

export interface CallControlSpec {
  readonly icon: IconName;
  readonly label: string;
  readonly tone: CallControlTone;
  /** Without it the control is there, but does nothing. */
  readonly action?: (() => unknown) | undefined;
  readonly testId: string;
}

/** A round control of a call, with its label below it. It keeps the cursor while it can't be used. */
export function CallControlButton({
  icon,
  label,
  tone,
  action,
  big = false,
  testId,
}: CallControlSpec & { big?: boolean }) {
  const press = useAction(() => action?.());
  return (
    <button
      type="button"
      className={styles.control}
      aria-disabled={!action}
      aria-pressed={tone === "on" && !big ? true : undefined}
      data-tone={tone}
      data-big={big}
      data-testid={testId}
      onClick={() => press.run()}
    >
      <span className={styles.circle}>
        <Icon name={icon} size={big ? 32 : 24} />
        {tone === "pending" && <ProgressRing size={54} />}
      </span>
      <Text maxLines={1} className={styles.label}>
        {label}
      </Text>
    </button>
  );
}
