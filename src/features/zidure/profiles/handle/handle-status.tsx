/*
 * Shows the answer of a name check as one live line under a field. The `state` of the check picks
 * the block, `of` picks the wording, and the `{0}` slots take the name. A taken name also brings
 * buttons for the suggestions, which go back through `onPick`.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import styles from "./handle-status.module.css";
import type { HandleCheck } from "./use-handle-check.ts";

/** Profiles and communities share their names, and present them each in their own way. */
const wording = {
  voice: {
    name: "@{0}",
    malformed: "3–24 letters, digits or _",
    free: "@{0} is available",
    taken: "That @handle is taken.",
  },
  community: {
    name: ":::{0}",
    malformed: "3–24 lowercase letters, digits or _",
    free: ":::{0} is available",
    taken: "That name is taken.",
  },
} as const;

interface HandleStatusProps {
  of?: keyof typeof wording;
  /**
   * Shown only in the free message, so it has to be the text that `check` answers for.
   */
  handle: string;
  check: HandleCheck;
  /**
   * Gets the bare suggestion, without the @ or ::: that its button shows.
   */
  onPick: (handle: string) => void;
}

/** Whether the name in the field can be had, and others if it can't. */
export function HandleStatus({ of = "voice", handle, check, onPick }: HandleStatusProps) {
  // With `of` as community and the handle abc, a free name reads ":::abc is available".
  const texts = wording[of];
  // The wrapper stays while the blocks inside it change, because a screen reader announces changes
  // within an existing status region.
  return (
    <div className={styles.status} data-state={check.state} role="status">
      {check.state === "malformed" && <Text>{texts.malformed}</Text>}
      {check.state === "checking" && (
        <>
          <ProgressRing size={12} />
          <Text>Checking…</Text>
        </>
      )}
      {check.state === "free" && (
        <span className={styles.line} data-testid="v4-handle-free">
          <Icon name="checkCircle" size={16} />
          <Text slots={[handle]}>{texts.free}</Text>
        </span>
      )}
      {check.state === "unknown" && <Text>Could not check it now — creating it will tell.</Text>}
      {check.state === "taken" && (
        <div className={styles.taken} data-testid="v4-handle-taken">
          <span className={styles.line}>
            <Icon name="cancel" size={16} />
            <Text>{check.reason === "reserved" ? "That name is reserved — pick another." : texts.taken}</Text>
          </span>
          <div className={styles.others}>
            {check.suggestions.map((one) => (
              <V4CapsuleButton
                key={one}
                label={[texts.name, one]}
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
