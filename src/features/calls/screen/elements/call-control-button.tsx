import { useRef, useState } from "react";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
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
  const here = usePlace();
  const underWay = useRef<string>(undefined);
  const [used, setUsed] = useState(false);

  /** Does what the button says. Further taps change nothing until it is done, unless it has another label by then, such as for taking it back. */
  async function press(): Promise<void> {
    if (!action || underWay.current === label) return;
    underWay.current = label;
    setUsed(true);
    await attempt(here, action);
    if (underWay.current === label) underWay.current = undefined;
  }

  return (
    <button
      type="button"
      className={styles.control}
      aria-disabled={!action}
      aria-pressed={tone === "on" && !big ? true : undefined}
      data-tone={tone}
      data-big={big}
      data-testid={testId}
      onClick={press}
    >
      <span className={styles.circle}>
        <Icon name={icon} size={big ? 32 : 24} />
        {tone === "pending" && <ProgressRing size={54} />}
      </span>
      {/*
       * Whoever can't see that the microphone is off hears it. Some screen readers also say what is live when it comes, and would read
       * out all buttons with each call.
       */}
      <Text maxLines={1} className={styles.label} aria-live={used ? "polite" : undefined}>
        {label}
      </Text>
    </button>
  );
}
