/*
 * Draws the page for a public post around one `PublicDraft`, which holds the text, the attachments
 * and the state of sending. The parts of the page get that same draft, read what they show from it
 * and call it to change it. A press on Post runs `draft.post()`, and only a true answer closes the
 * page as posted.
 */
import { useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useAction } from "#ui/use-action.ts";
import { useNoWayBack } from "#ui/use-way-back.ts";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { EchoQuoteCard } from "../post-cards/quote-card.tsx";
import { quoted } from "../post-cards/quote-data.ts";
import { Attached } from "./attached.tsx";
import { BodyField } from "./body-field.tsx";
import styles from "./composer.module.css";
import { V4FormNote } from "./form-note.tsx";
import { PostDropArea } from "./post-drop-area.tsx";
import { PublicDraft, type PublicDraftOptions } from "./public-draft.ts";
import { DraftStatus, PostButton } from "./sending.tsx";
import { ToolRow } from "./tool-row.tsx";
import { useDraft, useKeptDraft } from "./use-draft.ts";

/** The page on which a public post is written. It closes with whether it was posted. */
export function V4PublicComposer({ close, ...options }: PublicDraftOptions & PageProps<boolean>) {
  const here = usePlace();
  // Shared by the text field and the tool row, so that the tools work on the very field the user
  // is typing in.
  const field = useRef<HTMLTextAreaElement>(null);
  // Made in the state's initialiser, so the same draft lasts through all renders. Built in the
  // body, it would be replaced by an empty one at the next render; later changes of `options`
  // therefore don't reach it.
  const [draft] = useState(() => new PublicDraft(here, options));
  // The form follows from the content: 500 characters are still a clip, 501 make a Chapter. The
  // note about that is shown only where `draft.only` hasn't fixed the form beforehand.
  const { becomes, isUnderWay } = useDraft(draft, ({ form, isUnderWay }) => ({ becomes: form, isUnderWay }));
  // As long as the user's voice has no id, this is undefined and the avatar is left out.
  const me = useApp(({ zidure }) => {
    const { avatar, id, pav } = zidure.profile.myVoice ?? {};
    return id ? { id, avatar, pav } : undefined;
  });
  useNoWayBack(isUnderWay);
  useKeptDraft(draft);
  const { quote } = options;
  const bar = <ComposerBar draft={draft} close={close} />;
  return (
    <PostDropArea draft={draft}>
      <PageScaffold appBar={bar} bottomBar={<ToolRow draft={draft} field={field} />}>
        <div className={styles.content}>
          <div className={styles.writing}>
            {me && <VoiceAvatar {...me} size={38} />}
            <BodyField
              draft={draft}
              field={field}
              hint={quote ? "Add a note" : "What's happening?"}
              testId="v4-post-body"
            />
          </div>
          {!draft.only && becomes === "chapter" && <V4FormNote />}
          <Attached draft={draft} />
          {quote && (
            <div data-testid="v4-post-quoted">
              <EchoQuoteCard quote={quoted(quote)} />
            </div>
          )}
        </div>
      </PageScaffold>
    </PostDropArea>
  );
}

/**
 * Cancel has no handler while the draft is busy, and closes without a value, which `openInPublic`
 * counts as not posted because it compares with true.
 */
function ComposerBar({ close, draft }: { draft: PublicDraft } & PageProps<boolean>) {
  const here = usePlace();
  const { busy, canPost } = useDraft(draft, ({ busy, canPost }) => ({ busy, canPost }));
  const post = useAction(async () => {
    // After a failed try the page stays open with the draft in it, so the user can press Post
    // again.
    if (!(await draft.post())) return;
    close(true);
    showVelmuraSnack(here, "Posted", { kind: "success" });
  });
  return (
    <header className={styles.top}>
      <div className={styles.bar}>
        <TextButton label="Cancel" testId="v4-post-cancel" onPressed={busy ? undefined : () => close()} />
        <PostButton label="Post" onPressed={canPost ? post.run : undefined} testId="v4-post-send" />
      </div>
      <DraftStatus draft={draft} />
    </header>
  );
}
