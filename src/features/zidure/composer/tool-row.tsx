import type { RefObject } from "react";
import type { IconName } from "#ui/elements/icon.tsx";
import { IconButton } from "#ui/elements/icon-button.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./composer.module.css";
import type { PublicDraft } from "./public-draft.ts";
import { useDraft } from "./use-draft.ts";

interface ToolRowProps {
  draft: PublicDraft;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** What can be added to a post, and how much of its room is taken. */
export function ToolRow({ draft, field }: ToolRowProps) {
  const busy = useDraft(draft, ({ busy }) => busy);
  const tool = (label: string, icon: IconName, name: string, run: () => void) => (
    <IconButton
      icon={icon}
      size={24}
      label={label}
      className={styles.tool}
      disabled={busy}
      data-testid={`v4-post-${name}`}
      onClick={run}
    />
  );

  function addSection(): void {
    const { selectionEnd: end = -1, selectionStart: start = -1 } = field.current ?? {};
    draft.addSection({ start, end });
    field.current?.focus();
  }

  return (
    <div className={styles.tools}>
      {draft.options.form !== "clip" && tool("Add a section", "title", "section", addSection)}
      <Counter draft={draft} />
    </div>
  );
}

function Counter({ draft }: { draft: PublicDraft }) {
  const { chars, most } = useDraft(draft, ({ chars, limits }) => ({ chars, most: limits.chars }));
  return (
    <Text
      verbatim
      className={styles.count}
      data-full={chars > most - Math.floor(most / 10)}
      data-testid="v4-post-count"
    >
      {`${chars} / ${most}`}
    </Text>
  );
}
