import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./identity-error-view.module.css";

interface IdentityErrorViewProps {
  problem: string;
  onRetry: () => void;
}

/** In the place of the terms when no account came of them. */
export function IdentityErrorView({ problem, onRetry }: IdentityErrorViewProps) {
  return (
    <main className={styles.page}>
      <IconOrb name="error" size={72} danger />
      <Text as="h1">Could not create your identity</Text>
      <Text as="p" role="alert" selectable>
        {problem}
      </Text>
      <div>
        <GradientButton label="Try again" onTap={onRetry} />
      </div>
    </main>
  );
}
