/*
 * Shows the topic grid with two ways to finish, and keeps no state of its own. The selection comes
 * in as `codes` and each change goes out through `onChange`, so the onboarding above holds the
 * only copy.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4PrimaryButton } from "../../elements/forms/v4-buttons.tsx";
import { V4Step } from "../../elements/pages/step.tsx";
import { V4TopicGrid } from "../../elements/topics/topic-grid.tsx";
import styles from "./steps.module.css";

interface TopicsStepProps {
  codes: readonly string[];
  onChange: (codes: readonly string[]) => void;
  onStart: () => void;
  /**
   * Takes no codes, like `onStart`: the onboarding passes its current selection for Start, but all
   * codes for Skip, even if some were turned off before.
   */
  onSkip: () => void;
}

/** What the user cares for. */
export function TopicsStep({ codes, onChange, onStart, onSkip }: TopicsStepProps) {
  // The device's own word for itself, which fills {0} in the help text.
  const { word } = useAppState().program.platform.device;
  return (
    <V4Step
      title="What do you like?"
      help={[
        "Every topic is on. Turn off the ones you do not want in Communities and Search. They stay on this {0}.",
        [word],
      ]}
      end={
        <>
          <V4PrimaryButton label="Start" onPressed={onStart} testId="v4-onboard-start" />
          <TextButton label="Skip" onPressed={onSkip} testId="v4-onboard-skip" />
          <Text as="p" className={styles.note} data-testid="v4-onboard-later">
            You can change your topics later in Zidure settings, or from the filter beside Search.
          </Text>
        </>
      }
      testId="v4-topics"
    >
      <V4TopicGrid codes={codes} onChange={onChange} testId="v4-topic" />
    </V4Step>
  );
}
