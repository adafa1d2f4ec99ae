/*
 * Offers the notes of a recording in two forms, a verb and an action, which share one way of
 * opening them.
 */
import type { Place } from "#ui/over/place.ts";
import type { RecordingAction, RecordingVerb, ShownRecording } from "../recordings/recording-verbs.ts";
import { openCallNoteEditor } from "./call-note-sheet.tsx";
import { showNote } from "./note-row.tsx";

/**
 * A note counts if it names this recording or belongs to the same call, so one written before the
 * recording was linked is found too.
 */
const hasNotes = ({ app }: Place, { name }: ShownRecording) =>
  app.calls.notes.notesForRecording(name).length > 0;

export const notesVerb: RecordingVerb = {
  icon: "stickyNote2",
  label: (here, shown) => (hasNotes(here, shown) ? "Notes" : "Add note"),
  run: openNotes,
};

export const notesAction: RecordingAction = {
  icon: "stickyNote2",
  label: "Notes",
  isActive: hasNotes,
  run: openNotes,
};

/** The newest one, or a new one. */
function openNotes(here: Place, { name, title }: ShownRecording): Promise<void> {
  // The list is sorted by time, newest first, so its first entry is the newest.
  const [newest] = here.app.calls.notes.notesForRecording(name);
  return newest ? showNote(here, newest[0], title) : openCallNoteEditor(here, { rec: name, title });
}
