/*
 * Edits the title and text of a note about a call in a sheet, opened either for a given note or
 * for the newest one of a call. The editor holds what is typed beside what was last kept, and the
 * difference tells whether there is anything to lose. Saving writes through the app's notes and
 * closes the sheet, and the end of the call writes by itself and leaves it open. Both go through
 * the same function, so that one note isn't added twice.
 */
import { useEffect, useEffectEvent, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { type CallNote, untitledNote } from "#records/calls/call-note.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import styles from "./call-notes.module.css";

/**
 * Without an id this is a draft, and its call and recording are passed on when it is first added.
 */
interface EditedNote extends Partial<Pick<CallNote, "call" | "rec">> {
  /** Of a note that is there already. */
  id?: string | undefined;
  title: string;
  body?: string;
}

/** Writes a note about a call, or changes one. */
export function openCallNoteEditor(here: Place, note: EditedNote): Promise<void> {
  const title = note.id === undefined ? "New call note" : "Edit call note";
  return showVelmuraSheet(here, CallNoteEditor, { note }, { title });
}

/** "Notes" on the screen of a call: its newest note, or a new one. The layer of a call between two ends with that, and a note doesn't. */
export function openNoteOfCall(here: Place, call: string, usualTitle: string): Promise<void> {
  const { notes } = here.app.calls;
  const id = notes.noteForCall(call);
  // The note may be missing even where an id was found, and then a new one is begun under the
  // usual title.
  const note = id === undefined ? undefined : notes.get(id);
  const place = here.layer === "call" ? new Place(here.app, "callNote") : here;
  return openCallNoteEditor(place, note ? { id, ...note } : { call, title: usualTitle });
}

function CallNoteEditor({ close, note }: { note: EditedNote } & PageProps) {
  const here = usePlace();
  const { notes } = here.app.calls;
  const { call, id, rec } = note;
  // What is in the store as far as this sheet knows. It moves on when the end of the call has
  // written the note.
  const [kept, setKept] = useState({ title: note.title, body: note.body ?? "" });
  const [title, setTitle] = useState(kept.title);
  const [body, setBody] = useState(kept.body);
  const isChanged = title !== kept.title || body !== kept.body;
  const keep = async () => {
    // A new one may have been kept before, at the end of its call.
    const known = id ?? (call && notes.noteForCall(call));
    // An update passes the title and text alone, so the call and recording that a note belongs to
    // stay as they are.
    if (known === undefined) await notes.addCallNote({ title, body, call, rec });
    else await notes.updateCallNote(known, { title, body });
  };
  // If the writing fails, the closing is skipped and the text stays on screen.
  const save = useAction(async () => {
    await keep();
    close();
  });
  // An effect event, so it reads the latest title and text although the effect below runs only
  // when the call's state changes.
  const keepWritten = useEffectEvent(async () => {
    // Marks as kept what was written, not what the fields hold by then. Words typed during the
    // writing still count as a change.
    if (isChanged && (await attempt(here, keep))) setKept({ title, body });
  });
  const isDuringCall = useApp(({ calls }) => call !== undefined && calls.live?.recordsKey === call);
  // Also runs when the sheet opens outside a call, but nothing has been changed then, so nothing
  // is written.
  useEffect(() => {
    if (!isDuringCall) void keepWritten();
  }, [isDuringCall]);
  // While a save is running the form doesn't count as changed, so the sheet can close after it.
  useChangedForm(!save.busy && isChanged);
  const remove = useAction(async () => {
    if (id === undefined || !(await confirmDelete(here))) return;
    await notes.deleteCallNote(id);
    close();
  });
  return (
    <div className={styles.editor}>
      <TextField
        name="Title"
        hint="Title"
        value={title}
        onChange={setTitle}
        maxLength={60}
        capitalization="sentences"
        autofocus={id === undefined}
        testId="call-note-title"
      />
      <TextField
        name="Note"
        hint="What do you want to remember about this call?"
        value={body}
        onChange={setBody}
        minLines={3}
        maxLines={6}
        capitalization="sentences"
        testId="call-note-body"
      />
      <VelmuraButtonBar fullWidth>
        <VelmuraButton
          label="Save"
          icon="check"
          busy={save.busy}
          onPressed={save.run}
          testId="call-note-save"
        />
        {id !== undefined && (
          <VelmuraButton label="Delete" icon="deleteOutline" kind="danger" onPressed={remove.run} />
        )}
      </VelmuraButtonBar>
    </div>
  );
}

function confirmDelete(here: Place): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Delete note?",
    body: "This removes the note from this device.",
    confirmLabel: "Delete",
    danger: true,
  });
}

export function titleOfNote({ title }: CallNote): string {
  // A title of spaces alone counts as none.
  return title.trim() || untitledNote;
}
