import { GradientButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./identity-error-view.module.css";

interface IdentityErrorViewProps {
  problem: string;
  onRetry: () => void;
  /** To the terms, from where others sign in to the accounts that are here. */
  onBack: () => void;
}

/** In the place of the terms when no account came of them. */
export function IdentityErrorView({ problem, onBack, onRetry }: IdentityErrorViewProps) {
  return (
    <main className={styles.page}>
      <IconOrb name="error" size={72} danger />
      <Text as="h1">Could not create your identity</Text>
      <Text as="p" role="alert" selectable>
        {problem}
      </Text>
      <div>
        <GradientButton label="Try again" onTap={onRetry} />
        <TextButton label="Back" onPressed={onBack} />
      </div>
    </main>
  );
}
