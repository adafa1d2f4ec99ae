import { Text } from "#ui/text/text.tsx";
import styles from "./composer.module.css";
import type { PostDraft } from "./post-draft.ts";
import { useDraft } from "./use-draft.ts";

interface PostButtonProps {
  label: string;
  /** Without it there is nothing yet that could go out. */
  onPressed: (() => void) | undefined;
  testId: string;
}

/** Sends what was written. */
export function PostButton({ label, onPressed, testId }: PostButtonProps) {
  return (
    <button
      type="button"
      className={styles.send}
      disabled={!onPressed}
      data-testid={testId}
      onClick={() => onPressed?.()}
    >
      <Text>{label}</Text>
    </button>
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
