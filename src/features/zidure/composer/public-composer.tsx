import { useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { TextButton } from "#ui/elements/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useNoWayBack } from "#ui/use-way-back.ts";
import { BodyField } from "./body-field.tsx";
import styles from "./composer.module.css";
import { V4FormNote } from "./form-note.tsx";
import { PublicDraft, type PublicDraftOptions } from "./public-draft.ts";
import { ToolRow } from "./tool-row.tsx";
import { useDraft } from "./use-draft.ts";

/** The page on which a public post is written. It closes with whether it was posted. */
export function V4PublicComposer({ close, form, quote }: PublicDraftOptions & PageProps<boolean>) {
  const here = usePlace();
  const field = useRef<HTMLTextAreaElement>(null);
  const [draft] = useState(() => new PublicDraft(here, { form, quote }));
  const { becomes, isKept } = useDraft(draft, ({ form, isKept }) => ({ becomes: form, isKept }));
  // Nothing is saved, and a stray Escape would lose all of it.
  useNoWayBack(isKept);
  const bar = <ComposerBar draft={draft} close={close} />;
  return (
    <PageScaffold appBar={bar} bottomBar={<ToolRow draft={draft} field={field} />}>
      <div className={styles.content}>
        <BodyField draft={draft} field={field} />
        {!form && becomes === "chapter" && <V4FormNote />}
      </div>
    </PageScaffold>
  );
}

function ComposerBar({ close, draft }: { draft: PublicDraft } & PageProps<boolean>) {
  const here = usePlace();
  const { busy, canPost, status } = useDraft(draft, ({ busy, canPost, status }) => ({
    busy,
    canPost,
    status,
  }));
  const post = useAction(async () => {
    if (!(await draft.post())) return;
    close(true);
    showVelmuraSnack(here, "Posted", { kind: "success" });
  });
  return (
    <header className={styles.top}>
      <div className={styles.bar}>
        <TextButton label="Cancel" testId="v4-post-cancel" onPressed={busy ? undefined : () => close()} />
        <button
          type="button"
          className={styles.send}
          disabled={!canPost}
          data-testid="v4-post-send"
          onClick={post.run}
        >
          <Text>Post</Text>
        </button>
      </div>
      {status !== "" && (
        <Text as="p" className={styles.status} role="status">
          {status}
        </Text>
      )}
    </header>
  );
}
