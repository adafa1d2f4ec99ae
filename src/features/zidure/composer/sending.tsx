import { Button } from "#ui/elements/buttons/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./composer.module.css";
import type { PostDraft } from "./post-draft.ts";
import { useDraft } from "./use-draft.ts";

interface PostButtonProps {
  label: string;
  /** Without it there is nothing yet that could go out. */
  onPressed: (() => void) | undefined;
  busy?: boolean;
  testId: string;
}

/** Sends what was written. */
export function PostButton({ label, onPressed, busy, testId }: PostButtonProps) {
  return (
    <Button
      className={styles.send}
      large
      onTap={onPressed}
      busy={busy}
      ring={{ size: 16, stroke: 2 }}
      testId={testId}
    >
      <Text>{label}</Text>
    </Button>
  );
}

/** What is being done with the draft just now. */
export function DraftStatus({ draft }: { draft: PostDraft }) {
  const status = useDraft(draft, ({ status }) => status);
  if (status === "") return null;
  return (
    <Text as="p" className={styles.status} role="status">
      {status}
    </Text>
  );
}
