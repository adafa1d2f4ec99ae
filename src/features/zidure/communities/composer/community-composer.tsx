/*
 * Shows the page for writing a post or a reply in a community. One CommunityDraft holds what is
 * being written, and the fields, switches and tools change it and read from it through useDraft.
 * Whether it is a reply decides the labels, the title field and where the cursor starts. Posting
 * goes through the draft, and the page closes with true only when that succeeds.
 */
import { useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { Attached } from "../../composer/attached.tsx";
import { BodyField } from "../../composer/body-field.tsx";
import { V4FormNote } from "../../composer/form-note.tsx";
import { addClip, addPictures } from "../../composer/media-tools.ts";
import { PostDropArea } from "../../composer/post-drop-area.tsx";
import { DraftStatus, PostButton } from "../../composer/sending.tsx";
import { SectionTool, Tool, Tools, VoiceTool } from "../../composer/tools.tsx";
import { useDraft, useKeptDraft } from "../../composer/use-draft.ts";
import styles from "./community-composer.module.css";
import { CommunityDraft, type CommunityDraftOptions } from "./community-draft.ts";
import { PostAs, PostPlace } from "./place-and-author.tsx";

/**
 * Counted by the title field, which gets it as its maximum length. Replies have no title.
 */
const longestTitle = 120;

/** The page on which a post or a reply for a community is written. It closes with whether it was posted. */
export function V4CommunityComposer({ close, ...options }: CommunityDraftOptions & PageProps<boolean>) {
  const here = usePlace();
  // Shared by the text field and the section tool in the bottom bar, so that the tool can work on
  // the very field in which the user writes.
  const field = useRef<HTMLTextAreaElement>(null);
  // The function makes the draft on the first render only. Options that change later don't reach
  // it, and what was typed isn't lost when the page renders again.
  const [draft] = useState(() => new CommunityDraft(here, options));
  // Picks out just the values this page shows itself. The parts below make their own selections
  // from the same draft.
  const { becomes, canPost, title } = useDraft(draft, ({ canPost, form, title }) => ({
    becomes: form,
    canPost,
    title,
  }));
  useKeptDraft(draft);
  // If the draft reports that it wasn't posted, the page stays open with everything in it.
  const post = useAction(async () => {
    if (await draft.post()) close(true);
  });
  const { isReply } = draft;
  // Without a handler the button can't send anything, so canPost alone decides whether posting is
  // possible.
  const send = (
    <PostButton
      label={isReply ? "Reply" : "Post"}
      onPressed={canPost ? post.run : undefined}
      testId="v4-cpost"
    />
  );
  // A reply starts in the body, a new post in the title, so exactly one field takes the focus. The
  // drop area encloses the whole page, which lets files be dropped beside the text as well.
  return (
    <PostDropArea draft={draft}>
      <PageScaffold
        appBar={
          <VelmuraAppBar
            title={isReply ? "Reply" : "New post"}
            actions={send}
            bottom={<DraftStatus draft={draft} />}
          />
        }
        bottomBar={<CommunityTools draft={draft} field={field} />}
      >
        <div className={styles.content}>
          <PostPlace draft={draft} />
          <PostAs draft={draft} />
          <div className={styles.words}>
            {!isReply && (
              <TextField
                name="Title"
                hint="Title"
                value={title}
                onChange={(title) => draft.choose({ title })}
                maxLength={longestTitle}
                capitalization="sentences"
                autofocus
                className={styles.title}
                testId="v4-ctitle"
              />
            )}
            <BodyField
              draft={draft}
              field={field}
              hint={isReply ? "Write a reply…" : "Body (Optional)"}
              rows={6}
              autofocus={isReply}
              testId="v4-cbody"
            />
          </div>
          {!isReply && !draft.only && becomes === "chapter" && <V4FormNote />}
          <Attached draft={draft} />
          <Switches draft={draft} />
        </div>
      </PageScaffold>
    </PostDropArea>
  );
}

/** What others may do with the post. */
function Switches({ draft }: { draft: CommunityDraft }) {
  // Both values are true when the thing is allowed. The subtitles follow them, so the author reads
  // what the present choice means for members.
  const { saves, shots } = useDraft(draft, ({ saves, shots }) => ({ saves, shots }));
  // The note on computers appears only once screenshots are forbidden, because that is when the
  // limit of the block matters.
  return (
    <div>
      <VelmuraSwitchTile
        title="Allow screenshots"
        subtitle={
          shots
            ? "Members can take a screenshot of this post."
            : "Members' phones block screenshots and screen recording while this post is on screen."
        }
        note={shots ? undefined : "Computers can't block them."}
        value={shots}
        onChanged={(shots) => draft.choose({ shots })}
        contentPadding="8px 0"
        testId="v4-c-shots"
      />
      <VelmuraSwitchTile
        title="Allow saving"
        subtitle={
          saves
            ? "Members can keep this post in their Reruv."
            : "Members cannot keep this post or its files: no Reruv, no saving."
        }
        value={saves}
        onChanged={(saves) => draft.choose({ saves })}
        contentPadding="8px 0"
        testId="v4-c-saves"
      />
    </div>
  );
}

interface CommunityToolsProps {
  draft: CommunityDraft;
  field: React.RefObject<HTMLTextAreaElement | null>;
}

function CommunityTools({ draft, field }: CommunityToolsProps) {
  const here = usePlace();
  // A post takes one clip, so its tool is switched off as soon as there is one, while photos can
  // still be added. Both wait while the draft is busy.
  const { busy, hasClip } = useDraft(draft, ({ busy, media }) => ({
    busy,
    hasClip: media.clip !== undefined,
  }));
  return (
    <Tools>
      <Tool
        label="Photos"
        icon="photoLibrary"
        disabled={busy}
        run={() => addPictures(here, draft)}
        testId="v4-c-pictures"
      />
      <Tool
        label="Clip, a minute"
        icon="movieCreation"
        disabled={busy || hasClip}
        run={() => addClip(here, draft)}
        testId="v4-c-clip"
      />
      <VoiceTool draft={draft} testId="v4-c-voice" />
      <SectionTool draft={draft} field={field} testId="v4-c-section" />
      <Readers draft={draft} />
    </Tools>
  );
}

/** Who will be able to read it. In a community that is open to all, that isn't its members alone. */
function Readers({ draft }: { draft: CommunityDraft }) {
  // The user may choose another one, and its Conductor may open it meanwhile.
  useDraft(draft, ({ community }) => community);
  // Two things can change the answer. The choice of another community is noticed by the useDraft
  // call above, whose result isn't needed, and a change to the community itself by useApp.
  const isOpen = useApp(() => !draft.isExclusive);
  // Icon and words depend on the same value, so the lock can't appear beside the promise that
  // anyone can read the post.
  return (
    <span className={styles.readers} data-testid="v4-c-readers">
      <Icon name={isOpen ? "public" : "lock"} size={14} />
      <Text maxLines={1}>{isOpen ? "Anyone can read this" : "Sealed for members"}</Text>
    </span>
  );
}
