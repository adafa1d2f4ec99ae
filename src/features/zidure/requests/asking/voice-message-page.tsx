/*
 * Shows the request to talk as a page shaped like a chat: the person's avatar and name on top, the
 * writing field at the bottom, and between them how the user will appear. The state and the
 * sending come from useNote, and this code just lays them out.
 */
import type { PageProps } from "#core/pages.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { Button } from "#ui/elements/buttons/buttons.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { AppearsAs, NoteError, NoteRoom } from "./note-parts.tsx";
import styles from "./notes.module.css";
import { type NoteTo, useNote } from "./use-note.ts";

/** Asks the owner of an @handle to talk, on a page that looks like a chat with them. */
export function VoiceMessagePage({ close, ...to }: NoteTo & PageProps) {
  // The hook closes the page itself once the request is sent. Until the cleaned note has words and
  // fits, send is undefined and the button has nothing to run.
  const { busy, error, field, room, send } = useNote({ ...to, close });
  const { avatar, id, pav } = to.target;
  const bar = (
    <VelmuraAppBar
      leading={<BackButton data-testid="v4-message-back" onClick={() => close()} />}
      title={
        <span className={styles.title}>
          <VoiceAvatar avatar={avatar} id={id} pav={pav} size={32} />
          <Text verbatim maxLines={1}>
            {PublicEcho.display(to.target)}
          </Text>
        </span>
      }
    />
  );
  // The text lives in the draft that field reads and writes, not in this component, so what is
  // written doesn't hang on the page staying open.
  const foot = (
    <div className={styles.foot}>
      <NoteError error={error} />
      <NoteRoom room={room} />
      <div className={styles.write} data-testid="v4-message-pill">
        <TextField
          name="Message..."
          hint="Message..."
          {...field}
          maxLines={5}
          autofocus
          capitalization="sentences"
          testId="voice-message-note"
        />
        <Button
          className={styles.send}
          onTap={send}
          busy={busy}
          ring={{ size: 18, stroke: 2 }}
          testId="voice-message-send"
        >
          <Text>Send</Text>
        </Button>
      </div>
    </div>
  );
  return (
    <PageScaffold appBar={bar} bottomBar={foot}>
      <div className={styles.page} data-testid="v4-message-page">
        <AppearsAs {...to} />
      </div>
    </PageScaffold>
  );
}
