import { useApp } from "#ui/app-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./spoken.module.css";

/** Reads out what arrives in the chat in sight. It lies beside all layers, since a screen reader hears nothing from a covered one. */
export function Spoken() {
  const lines = useApp(({ notices }) => notices.spoken);
  return (
    <div className={styles.unseen} aria-live="polite" data-testid="spoken">
      {lines.map((line) => (
        <Text key={line.id} as="p" verbatim>
          {line.text}
        </Text>
      ))}
    </div>
  );
}
