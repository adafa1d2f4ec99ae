/*
 * Turns the result of a handle check into one short status, chosen by `check.state`. The check is
 * made elsewhere and comes in ready, so nothing is asked or remembered here. A pressed suggestion
 * only goes back to the parent through `onPick`, and the status changes once the parent passes a
 * new check.
 */
import { Icon } from "#ui/elements/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4CapsuleButton } from "../elements/v4-buttons.tsx";
import styles from "./handle-status.module.css";
import type { HandleCheck } from "./use-handle-check.ts";

interface HandleStatusProps {
  /**
   * Put into the "free" text as it is, so it must be the handle that `check` was made for.
   */
  handle: string;
  /**
   * Its `reason` and `suggestions` are read only while the state is "taken".
   */
  check: HandleCheck;
  onPick: (handle: string) => void;
}

/** Whether the @handle in the field can be had, and others if it can't. */
export function HandleStatus({ handle, check, onPick }: HandleStatusProps) {
  // The outer element stays in every state, because a screen reader announces changes inside a
  // `role="status"` that is already there.
  return (
    <div className={styles.status} data-state={check.state} role="status">
      {check.state === "malformed" && <Text>3–24 letters, digits or _</Text>}
      {check.state === "checking" && (
        <>
          <ProgressRing size={12} />
          <Text>Checking…</Text>
        </>
      )}
      {check.state === "free" && (
        <span className={styles.line} data-testid="v4-handle-free">
          <Icon name="checkCircle" size={16} />
          <Text slots={[handle]}>{"@{0} is available"}</Text>
        </span>
      )}
      {check.state === "unknown" && <Text>Could not check it now — creating it will tell.</Text>}
      {check.state === "taken" && (
        <div className={styles.taken} data-testid="v4-handle-taken">
          <span className={styles.line}>
            <Icon name="cancel" size={16} />
            <Text>
              {check.reason === "reserved"
                ? "That name is reserved — pick another."
                : "That @handle is taken."}
            </Text>
          </span>
          <div className={styles.others}>
            {check.suggestions.map((one) => (
              <V4CapsuleButton
                key={one}
                label={["@{0}", one]}
                onPressed={() => onPick(one)}
                testId={`v4-handle-suggest-${one}`}
              />
            ))}
          </div>
        </div>
      )}
    </div>
  );
}
