/*
 * Shows the sheet for writing a public post, with an optional title, the text, attachments and a
 * choice of whom to post as. All of the content lives in one VaroDraft, which the parts of the
 * sheet share; they read it through useDraft, each picking the values it needs, and change it
 * through its methods. Closing reports whether a post was made and as whom the user was writing.
 * The draft has to be ended whichever way the sheet goes away.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetTitleBar } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useAskBeforeClosing } from "#ui/use-ask-before-closing.tsx";
import { useKeptPage, useNoWayBack } from "#ui/use-way-back.ts";
import { EchoAuthor } from "../../avatars/echo-author.tsx";
import { Attached } from "../../composer/attached.tsx";
import { BodyField } from "../../composer/body-field.tsx";
import { addClip, addPictures } from "../../composer/media-tools.ts";
import { PostDropArea } from "../../composer/post-drop-area.tsx";
import { DraftStatus } from "../../composer/sending.tsx";
import { Tool, Tools, VoiceTool } from "../../composer/tools.tsx";
import { useDraft } from "../../composer/use-draft.ts";
import { choosePostAs } from "../../thread/post-as-sheet.tsx";
import styles from "./post-composer.module.css";
import type { PostComposerResult } from "./show-post-composer.ts";
import { VaroDraft, type VaroDraftOptions } from "./varo-draft.ts";

/**
 * Serves both the button that adds pictures and the count beside it, so "10/10" appears just when
 * the button is off.
 */
const mostPictures = 10;
const longestTitle = 120;

const shortNote =
  'A post is public and appears on your profile. Links open only after a "leaving Velmura" notice. Pictures are resized here and stripped of location and camera data before they leave this device.';
const longNote =
  'Links are checked against a block-list and open only after a "leaving Velmura" notice. Pictures are resized here and stripped of location and camera data before they leave this device; a clip (60 s at most) is transcoded to 720p here first; a voice note is two minutes at most. A first post that carries a link waits for the Conductor.';

/** The sheet on which a post for a Varo is written. */
export function PostComposer({ close, ...options }: VaroDraftOptions & PageProps<PostComposerResult>) {
  const here = usePlace();
  const field = useRef<HTMLTextAreaElement>(null);
  // Built in the initialiser of the state, so one draft lasts as long as the sheet is mounted.
  // Options that change later don't reach it, and building it in the body would start a new draft
  // at every render.
  const [draft] = useState(() => new VaroDraft(here, options));
  // The title comes from the draft and not from a state of its own, so the field shows whatever
  // the draft holds, including a title that came with the options.
  const { busy, canPost, isKept, title } = useDraft(draft, ({ busy, canPost, isKept, title }) => ({
    busy,
    canPost,
    isKept,
    title,
  }));
  // A post would stop half-way, and a stray Escape or a tapped notice would lose all that was written.
  useNoWayBack(isKept);
  // These three go by the same flag, so the sheet holds the user back while the draft has
  // something to keep and lets go once it hasn't.
  useKeptPage(isKept);
  useAskBeforeClosing(isKept);
  // Covers an unmount that doesn't go through leave. After leave it runs as well, so end has to
  // bear being called twice.
  useEffect(() => () => draft.end(), [draft]);
  const leave = useCallback(() => {
    // While a post is being sent the close button does nothing; ending the draft now would pull it
    // away from under the upload.
    if (draft.busy) return;
    // At once: the field below can be used while the sheet still sinks.
    draft.end();
    // The choice of voice goes back even though nothing was posted, since the caller uses it for
    // what the user writes there next.
    close({ posted: false, asVoice: draft.asVoice });
  }, [close, draft]);
  // A post that fails resolves to false, and the sheet stays open with the text and the
  // attachments for another try.
  const post = useAction(async () => {
    if (await draft.post()) close({ posted: true, asVoice: draft.asVoice });
  });
  const { brought, canPostAs, short } = options;
  return (
    <PostDropArea draft={draft} picturesOnly={short} brought={brought}>
      <div className={styles.sheet} data-testid="post-composer">
        <SheetTitleBar
          title={
            <Text as="h2" maxLines={1} className={styles.heading}>
              New post
            </Text>
          }
          close={leave}
        />
        <DraftStatus draft={draft} />
        <div className={styles.content}>
          {canPostAs && <PostAs draft={draft} />}
          {!short && (
            <TextField
              name="Title (optional)"
              hint="Title (optional)"
              value={title}
              onChange={(next) => draft.entitle(next)}
              maxLength={longestTitle}
              readOnly={busy}
              capitalization="sentences"
              className={styles.title}
              testId="echo-title"
            />
          )}
          <BodyField
            draft={draft}
            field={field}
            hint={
              short
                ? "Say it in a few words."
                : "Write it out. **bold**, _italic_, # headings, - lists, > quotes and links all work."
            }
            rows={short ? 4 : 6}
            testId="echo-body"
          />
          <Attached draft={draft} />
          <ToolRow draft={draft} short={short} />
          <Text as="p" className={styles.note}>
            {short ? shortNote : longNote}
          </Text>
        </div>
        <div className={styles.foot}>
          <VelmuraButtonBar fullWidth>
            <VelmuraButton
              label="Post"
              icon="send"
              busy={busy}
              onPressed={canPost ? post.run : undefined}
              testId="echo-post"
            />
          </VelmuraButtonBar>
        </div>
      </div>
    </PostDropArea>
  );
}

function PostAs({ draft }: { draft: VaroDraft }) {
  const here = usePlace();
  const { echo } = draft.options;
  const { asVoice, busy } = useDraft(draft, ({ asVoice, busy }) => ({ asVoice, busy }));
  // The tag falls back to an empty string where the user has none in this Varo, as EchoAuthor is
  // given a string in either case.
  const { myVoice, tag } = useApp(({ zidure: { keys, profile } }) => ({
    myVoice: profile.myVoice,
    tag: keys.myTagIn(echo) ?? "",
  }));
  // Undefined means that nothing was chosen and leaves the draft as it is. False is a real choice,
  // to post without the voice, so a plain truth test here would drop it.
  const choose = useAction(async () => {
    const chosen = await choosePostAs(here, echo, asVoice);
    if (chosen !== undefined) draft.postAs(chosen);
  });
  return (
    <button
      type="button"
      className={styles.postAs}
      disabled={busy}
      data-testid="composer-post-as"
      onClick={() => choose.run()}
    >
      <Text className={styles.quiet}>Post as</Text>
      <EchoAuthor tag={tag} voice={asVoice ? myVoice : undefined} size={24} still />
      <Icon name="expandMore" size={18} />
    </button>
  );
}

/**
 * Shows the ways to attach something, and the counts. A short post gets pictures alone, without
 * the clip and the voice note, which matches the picturesOnly flag that the sheet gives the drop
 * area.
 */
function ToolRow({ draft, short }: { draft: VaroDraft; short: boolean }) {
  const here = usePlace();
  // The limit on characters is read from the draft, so the count follows the draft's own rule.
  // Text over the limit is marked and not cut: at 500 of 500 the mark is off, at 501 it is on.
  const { busy, chars, hasClip, most, pictures } = useDraft(draft, ({ busy, chars, limits, media }) => ({
    busy,
    chars,
    most: limits.chars,
    hasClip: media.clip !== undefined,
    pictures: media.pictures.length,
  }));
  return (
    <Tools>
      <Tool
        label="Pictures"
        icon="addPhotoAlternate"
        disabled={busy || pictures >= mostPictures}
        run={() => addPictures(here, draft)}
        testId="echo-attach-pictures"
      />
      {!short && (
        <>
          <Tool
            label="Clip"
            icon="videocam"
            disabled={busy || hasClip}
            run={() => addClip(here, draft)}
            testId="echo-attach-clip"
          />
          <VoiceTool draft={draft} testId="echo-attach-voice" />
        </>
      )}
      {pictures > 0 && <Text verbatim className={styles.quiet}>{`${pictures}/${mostPictures}`}</Text>}
      <Text verbatim className={styles.count} data-full={chars > most} data-testid="echo-count">
        {`${chars}/${most}`}
      </Text>
    </Tools>
  );
}
