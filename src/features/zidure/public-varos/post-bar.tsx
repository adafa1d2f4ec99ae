import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { fitsIn } from "#records/zidure/form-limits.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { EchoAvatar } from "../avatars/echo-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { tellAfterPost } from "../composer/after-post.ts";
import { SendButton } from "../composer/send-button.tsx";
import { apart } from "../front/unposted.ts";
import varo from "../private-varos/private-varos.module.css";
import { PostAsChip } from "../thread/post-as-chip.tsx";
import { choosePostAs } from "../thread/post-as-sheet.tsx";
import { useShortPost } from "../thread/use-short-post.ts";
import { showPostComposer } from "./composer/show-post-composer.ts";

const longestPost = 20_000;

interface PostBarProps {
  echo: PublicEcho;
  /** It is the user's own @handle, under which they post there in any case. */
  isMine: boolean;
}

/** Writes a post into a Varo: a short one here, and one with more to it, such as files that are dropped here, in a sheet. */
export function PostBar({ echo, isMine }: PostBarProps) {
  const { zidure } = useAppState();
  const here = usePlace();
  const lang = useLang();
  const { change, field, written, ...outcome } = useShortPost(echo.id, longestPost);
  const { asVoice } = written;
  const { body: text, title } = apart(written);
  const { myVoice, tag } = useApp(({ zidure: { keys, profile } }) => ({
    myVoice: profile.myVoice,
    tag: keys.myTagIn(echo.id),
  }));
  // What was written for an @handle that is gone stays its own until the user chooses their mark.
  const canPostAs = (myVoice !== undefined || asVoice) && !isMine;

  const choose = useAction(async () => {
    const chosen = await choosePostAs(here, echo.id, asVoice);
    if (chosen !== undefined && !here.gone) change({ asVoice: chosen });
  });
  const send = useAction(async () => {
    const body = text.trim();
    if (!body || !(await thinkTwice(here, written.words.trim(), "echo_post")) || here.gone) return;
    // The @handle for which this was written is gone, or on its way to new words.
    if (asVoice && !myVoice) return choose.run();
    // What is too long for a Clip of the user's belongs among their Chapters.
    const isLong = isMine && !fitsIn(body, zidure.profile.echoFormLimits("clip").chars);
    const form = isLong ? "chapter" : undefined;
    const refusal = await zidure.posting.postPublic(echo.id, body, { title, asVoice, form });
    if (refusal) return outcome.refused(written, refusal);
    outcome.posted(written);
    tellAfterPost(here);
  });
  const open = useAction(async (brought?: Transferred) => {
    const draft = { echo: echo.id, title, text, asVoice, canPostAs, short: isMine, brought };
    const result = await showPostComposer(here, draft);
    if (here.gone) return;
    change({ asVoice: result.asVoice });
    if (result.posted) tellAfterPost(here);
  });

  const isNamed = asVoice || isMine;
  const face =
    isNamed && myVoice ? <EchoAvatar echo={myVoice} size={24} /> : tag && <WaveMark mark={tag} size={24} />;
  return (
    // The area fills the box that it is in, which is to be no higher than the bar.
    <div>
      <DropZoneArea enabled={!send.busy} label="Add to your post" onDrop={open.run} onPaste={open.run}>
        <div className={varo.composer}>
          {canPostAs ? (
            <PostAsChip face={face} disabled={send.busy} onTap={() => choose.run()} />
          ) : (
            face && (
              <span className={varo.mark} data-tip={isNamed ? undefined : lang.tx("Your wave-mark here")}>
                {face}
              </span>
            )
          )}
          <IconButton
            icon="addPhotoAlternate"
            size={24}
            label="Title, formatting, pictures"
            disabled={send.busy}
            data-testid="varo-write"
            onClick={() => open.run()}
          />
          <TextField
            name="Write a post…"
            hint="Write a post…"
            {...field}
            maxLines={6}
            capitalization="sentences"
            bare
            testId="varo-field"
          />
          <SendButton busy={send.busy} onTap={() => send.run()} testId="varo-send" />
        </div>
      </DropZoneArea>
    </div>
  );
}
