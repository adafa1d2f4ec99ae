/*
 * Takes the text of a post for a private Varo and sends it. The text lives in component state and
 * is mirrored into home.drafts on each change, so that a later mount starts from it. Enter and the
 * button run the same action, which clears what was sent only after sendResonance has succeeded.
 */
import { useEffect, useState } from "react";
import type { Conversation } from "#records/conversation.ts";
import type { Group } from "#records/group.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { SendButton } from "../composer/send-button.tsx";
import styles from "./private-varos.module.css";

const longestPost = 2000;

export function VaroComposer({ varo }: { varo: Conversation & { group: Group } }) {
  const { home, zidure } = useAppState();
  const lang = useLang();
  const chat = varo.contact.id;
  // The text waits with the drafts of the chats, also behind the lock.
  const [text, setText] = useState(() => home.drafts.get(chat)?.text ?? "");
  useEffect(() => {
    // Text of nothing but spaces counts as no draft, so an emptied field leaves no entry behind.
    if (text.trim()) home.drafts.set(chat, { text });
    else home.drafts.delete(chat);
  }, [chat, home, text]);
  const mark = zidure.privateVaros.echoTagFor(varo.group.id);
  // If "Hi" is sent while the user types on to "Hi all", " all" stays in the field. Text that no
  // longer starts with "Hi" is kept whole.
  const send = useAction(async () => {
    if (!text.trim()) return;
    // A refused post ends the action here, with text and draft left for another try.
    if (!(await zidure.privateVaros.sendResonance(varo, text))) return;
    // The user may have written on meanwhile.
    setText((now) => (now.startsWith(text) ? now.slice(text.length) : now));
    // The user may also have left, and then this field no longer keeps the drafts.
    if (home.drafts.get(chat)?.text === text) home.drafts.delete(chat);
  });
  return (
    <div className={styles.composer}>
      {mark && (
        <span className={styles.mark} data-tip={lang.tx("Your wave-mark in this Varo")}>
          <WaveMark mark={mark} size={24} />
        </span>
      )}
      <TextField
        name="Write a post…"
        hint="Write a post…"
        value={text}
        onChange={setText}
        onEnter={() => send.run()}
        maxLines={6}
        maxLength={longestPost}
        capitalization="sentences"
        bare
        testId="varo-field"
      />
      <SendButton busy={send.busy} onTap={() => send.run()} testId="varo-send" />
    </div>
  );
}
