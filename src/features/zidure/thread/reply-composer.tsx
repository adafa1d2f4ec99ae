import { useState } from "react";
import { fitsIn } from "#records/zidure/form-limits.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { VoiceRef } from "#records/zidure/public-post.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { EchoAvatar } from "../avatars/echo-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { SendButton } from "../composer/send-button.tsx";
import { PostAsChip } from "./post-as-chip.tsx";
import styles from "./thread.module.css";
import type { ThreadPostAs } from "./thread-page.tsx";
import { useShortPost } from "./use-short-post.ts";

const longestReply = 4000;

/** The reply that is answered. Without one, the post itself is. */
export interface ReplyTarget {
  readonly id: string;
  readonly tag: string;
  readonly voice: VoiceRef | undefined;
}

interface ReplyComposerProps {
  rootId: string;
  target: ReplyTarget | undefined;
  setTarget: (change: (now: ReplyTarget | undefined) => ReplyTarget | undefined) => void;
  myTag: string | undefined;
  home: PublicEcho | undefined;
  /** Gives what went wrong, if anything did. */
  onSend: (parent: string, text: string) => Promise<string | undefined>;
  postAs: ThreadPostAs | undefined;
}

export function ReplyComposer({
  rootId,
  target,
  setTarget,
  myTag,
  home,
  onSend,
  postAs,
}: ReplyComposerProps) {
  const here = usePlace();
  const { posted, refused, text, write } = useShortPost(`reply/${rootId}`);
  const [asVoice, setAsVoice] = useState(false);

  const send = useAction(async () => {
    const reply = text.trim();
    if (!reply || !(await thinkTwice(here, reply, "echo_reply")) || here.gone) return;
    const post = asVoice && postAs ? postAs.send : onSend;
    const refusal = await post(target?.id ?? rootId, reply);
    if (refusal) return refused(text, refusal);
    posted(text);
    // The user may have begun to answer somebody else.
    setTarget((now) => (now === target ? undefined : now));
  });
  const choose = useAction(async () => {
    const chosen = await postAs?.choose(asVoice);
    if (chosen !== undefined && !here.gone) setAsVoice(chosen);
  });

  const name = asVoice && postAs ? postAs.voice : home;
  const face = name ? <EchoAvatar echo={name} size={22} /> : myTag && <WaveMark mark={myTag} size={22} />;
  return (
    <div className={styles.composer}>
      {target && (
        <div className={styles.target} data-testid="thread-target">
          <Text slots={[target.voice ? VoiceRef.nameOf(target.voice) : target.tag.slice(0, 4)]}>
            {"Reply to {0}"}
          </Text>
          <IconButton icon="close" size={16} label="Close" onClick={() => setTarget(() => undefined)} />
        </div>
      )}
      <div className={styles.write}>
        {postAs ? (
          <PostAsChip face={face} disabled={send.busy} onTap={() => choose.run()} />
        ) : (
          <span className={styles.face}>{face}</span>
        )}
        <TextField
          name={target ? "Your reply…" : "Reply…"}
          hint={target ? "Your reply…" : "Reply…"}
          value={text}
          onChange={(next) => write(begun(next))}
          onEnter={() => send.run()}
          maxLines={5}
          capitalization="sentences"
          bare
          testId="thread-field"
        />
        <SendButton busy={send.busy} onTap={() => send.run()} testId="thread-send" />
      </div>
    </div>
  );
}

/** As much of a text as a reply can hold, as people count characters. */
function begun(text: string): string {
  if (fitsIn(text, longestReply)) return text;
  let [count, end] = [0, 0];
  for (const { index, segment } of new Intl.Segmenter().segment(text)) {
    if (++count > longestReply) break;
    end = index + segment.length;
  }
  return text.slice(0, end);
}
