import { useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4PrimaryButton } from "../../elements/forms/v4-buttons.tsx";
import { V4TopicGrid } from "../../elements/topics/topic-grid.tsx";
import styles from "./steps.module.css";

interface TopicsStepProps {
  codes: readonly string[];
  onChange: (codes: readonly string[]) => void;
  onStart: () => void;
  onSkip: () => void;
}

/** What the user cares for. */
export function TopicsStep({ codes, onChange, onStart, onSkip }: TopicsStepProps) {
  const { word } = useAppState().program.platform.device;
  return (
    <div className={styles.step}>
      <div className={styles.list} data-scrolls>
        <Text as="h1">What do you like?</Text>
        <Text as="p" slots={[word]} data-testid="v4-topics-help">
          {
            "Every topic is on. Turn off the ones you do not want in Communities and Search. They stay on this {0}."
          }
        </Text>
        <V4TopicGrid codes={codes} onChange={onChange} testId="v4-topic" />
      </div>
      <div className={styles.end}>
        <V4PrimaryButton label="Start" onPressed={onStart} testId="v4-onboard-start" />
        <TextButton label="Skip" onPressed={onSkip} testId="v4-onboard-skip" />
        <Text as="p" data-testid="v4-onboard-later">
          You can change your topics later in Zidure settings, or from the filter beside Search.
        </Text>
      </div>
    </div>
  );
}
