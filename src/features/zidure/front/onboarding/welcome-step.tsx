/*
 * Offers the two kinds of profile as buttons and a Next button below them. It is controlled from
 * outside: a tap only reports the kind, and the caller hands it back as `chosen`, which marks the
 * button. Where Next leads is also the caller's decision.
 */
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4PrimaryButton } from "../../elements/forms/v4-buttons.tsx";
import { V4Step } from "../../elements/pages/step.tsx";
import type { ProfileKind } from "./onboarding.tsx";
import styles from "./steps.module.css";

/**
 * The order here is the order on the screen. Each `kind` also serves as React key and as the end
 * of the test id, as in `v4-onboard-public`, so it has to stay unique.
 */
const kinds: readonly { kind: ProfileKind; icon: IconName; title: string; text: string }[] = [
  {
    kind: "public",
    icon: "alternateEmail",
    title: "Public profile",
    text: "Choose a unique @handle and display name to post publicly, follow creators and join communities. Search does not list your @handle until your first public post.",
  },
  {
    kind: "private",
    icon: "visibilityOff",
    title: "Anonymous profile",
    text: "No @handle. Read, follow and like in Public, and join communities as a wave-mark, an alias that exists only in each one.",
  },
];

interface WelcomeStepProps {
  /**
   * Always one of the two, so Next needs no disabled state.
   */
  chosen: ProfileKind;
  /**
   * Choosing doesn't move on; the user can switch as often as they like before `onNext`.
   */
  onChoose: (kind: ProfileKind) => void;
  onNext: () => void;
}

/** Under a name, or without one. */
export function WelcomeStep({ chosen, onChoose, onNext }: WelcomeStepProps) {
  return (
    <V4Step
      title="Welcome to Zidure"
      help="Take part in Public under a name you choose, or stay anonymous. You can change this later in your profile."
      end={<V4PrimaryButton label="Next" onPressed={onNext} testId="v4-onboard-next" />}
    >
      {kinds.map(({ icon, kind, text, title }) => (
        <button
          key={kind}
          type="button"
          className={styles.kind}
          aria-pressed={kind === chosen}
          data-testid={`v4-onboard-${kind}`}
          onClick={() => onChoose(kind)}
        >
          <Icon name={icon} size={26} />
          <span className={styles.texts}>
            <Text as="strong">{title}</Text>
            <Text>{text}</Text>
          </span>
          <SettingsRadioMark selected={kind === chosen} />
        </button>
      ))}
    </V4Step>
  );
}
