/*
 * Draws the field in which a reply is written, with the post that it answers above it and the send
 * button beside it. The draft itself lives in `post`, which the page hands in: this component
 * reads `written` and alters it only through `change`, `posted`, `refused` and the props in
 * `field`. Enter and the send button run the same action, which asks for confirmation where
 * needed, picks `postAs.send` or `onSend`, and reports the result back to the draft.
 */
import { useRef } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { VoiceRef } from "#records/zidure/public-post.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useTyped } from "#ui/text/use-typing.tsx";
import { useAction } from "#ui/use-action.ts";
import { EchoAvatar } from "../avatars/echo-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { SendButton } from "../composer/send-button.tsx";
import { PostAsChip } from "./post-as-chip.tsx";
import styles from "./thread.module.css";
import type { ThreadPostAs } from "./thread-page.tsx";
import type { useShortPost } from "./use-short-post.ts";

interface ReplyComposerProps {
  rootId: string;
  post: ReturnType<typeof useShortPost>;
  myTag: string | undefined;
  home: PublicEcho | undefined;
  /** The thread isn't there yet, and nothing can be sent to it. */
  waiting: boolean;
  autofocus: boolean;
  /** Gives what went wrong, if anything did. */
  onSend: (parent: string, text: string) => Promise<string | undefined>;
  postAs: ThreadPostAs | undefined;
}

export function ReplyComposer({
  rootId,
  post: { change, field, posted, refused, written },
  myTag,
  home,
  waiting,
  autofocus,
  onSend,
  postAs,
}: ReplyComposerProps) {
  const here = usePlace();
  const write = useRef<HTMLDivElement>(null);
  // Without a `target` the reply goes to the root, by its `rootId`.
  const { answers: target, asVoice, words } = written;
  // Whoever comes back from their chats goes on with their reply. Until one is begun, the space bar turns the page.
  useTyped((letter) => {
    if (letter === " " && !words) return;
    write.current?.querySelector("textarea")?.focus({ preventScroll: true });
  });

  const choose = useAction(async () => {
    const chosen = await postAs?.choose(asVoice);
    // `false` is a real choice, so only `undefined` means that nothing was picked. The page may
    // have been left while the choice was open, hence the look at `here.gone` after the wait.
    if (chosen !== undefined && !here.gone) change({ asVoice: chosen });
  });
  const send = useAction(async () => {
    const reply = words.trim();
    // The cheap checks come first, so that blank words or a thread still loading never bring up a
    // question. `here.gone` has to be read last, after the wait.
    if (!reply || waiting || !(await thinkTwice(here, reply, "echo_reply")) || here.gone) return;
    // The @handle for which this was written is gone, or on its way to new words.
    if (asVoice && postAs && !postAs.voice) return choose.run();
    const sendIt = asVoice && postAs ? postAs.send : onSend;
    const refusal = await sendIt(target?.id ?? rootId, reply);
    // Both get the `written` that this closure was made with, which may be older than what the
    // field holds by now.
    if (refusal) refused(written, refusal);
    else posted(written);
  });

  const name = (asVoice && postAs?.voice) || home;
  const face = name ? <EchoAvatar echo={name} size={22} /> : myTag && <WaveMark mark={myTag} size={22} />;
  return (
    <div className={styles.composer}>
      {target && (
        <div className={styles.target} data-testid="thread-target">
          <Text maxLines={1} slots={[target.voice ? VoiceRef.nameOf(target.voice) : target.tag.slice(0, 4)]}>
            {"Reply to {0}"}
          </Text>
          <IconButton icon="close" size={16} label="Close" onClick={() => change({ answers: undefined })} />
        </div>
      )}
      <div ref={write} className={styles.write}>
        {postAs?.voice ? (
          <PostAsChip face={face} disabled={send.busy} onTap={() => choose.run()} />
        ) : (
          <span className={styles.face}>{face}</span>
        )}
        <TextField
          name={target ? "Your reply…" : "Reply…"}
          hint={target ? "Your reply…" : "Reply…"}
          {...field}
          onEnter={() => send.run()}
          maxLines={5}
          autofocus={autofocus}
          capitalization="sentences"
          bare
          testId="thread-field"
        />
        <SendButton busy={send.busy || waiting} onTap={() => send.run()} testId="thread-send" />
      </div>
    </div>
  );
}
