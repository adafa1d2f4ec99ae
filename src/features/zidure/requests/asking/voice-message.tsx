/*
 * Lays out the request to talk as a sheet, with the same useNote behind it as the page has, so
 * both share one draft for the same person and identity.
 */
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { AppearsAs, NoteError, NoteRoom } from "./note-parts.tsx";
import styles from "./notes.module.css";
import { type NoteTo, useNote } from "./use-note.ts";

/** Asks the owner of an @handle to talk, in a sheet. */
export function VoiceMessage({ close, ...to }: NoteTo & PageProps) {
  // After a refusal the sheet stays open and shows the error; after success the hook calls close.
  const { busy, error, field, room, send } = useNote({ ...to, close });
  return (
    <div className={styles.sheet}>
      <AppearsAs {...to} />
      <TextField
        name="Your note"
        hint="Your note"
        {...field}
        minLines={3}
        maxLines={6}
        autofocus
        capitalization="sentences"
        testId="voice-message-note"
      />
      <NoteRoom room={room} />
      <NoteError error={error} />
      <VelmuraButton label="Send" icon="send" onPressed={send} busy={busy} testId="voice-message-send" />
    </div>
  );
}
