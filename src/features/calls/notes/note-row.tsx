/*
 * Shows one call note as a row in a list, and a note's whole text in a popup. The row is given
 * only an id and looks the note up in the app. A press passes that id on to the popup's function,
 * which looks the note up again and offers an edit button that opens the editor for the same note.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showTextPopup } from "#ui/over/popups/text-popup.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { openCallNoteEditor, titleOfNote } from "./call-note-sheet.tsx";
import styles from "./call-notes.module.css";

/** A note that belongs to no recording, in the list of what calls have left. */
export function CallNoteRow({ name: id, tabIndex }: { name: string; tabIndex: number }) {
  const here = usePlace();
  const lang = useLang();
  const note = useApp(({ calls }) => calls.notes.get(id));
  // Asked each minute, so that "Today" doesn't outlast its day.
  const time = useApp(({ clock }) => (note ? formatTime(note.ts, clock.now(), lang) : ""));
  // This comes after the hooks, since React needs them to run in the same order on each render. A
  // note that was deleted while its row was shown ends here.
  if (!note) return null;
  return (
    <button
      type="button"
      className={styles.row}
      tabIndex={tabIndex}
      data-testid={`note-${id}`}
      onClick={() => attempt(here, () => showNote(here, id))}
    >
      <IconOrb name="stickyNote2" size={44} />
      <span className={styles.lines}>
        <Text verbatim maxLines={1} className={styles.title}>
          {titleOfNote(note)}
        </Text>
        <Text verbatim={note.body.trim() !== ""} maxLines={2} className={styles.text}>
          {note.body.trim() || "No text yet — tap to add."}
        </Text>
        <Text verbatim className={styles.time}>
          {time}
        </Text>
      </span>
    </button>
  );
}

export async function showNote(here: Place, id: string, subtitle?: string): Promise<void> {
  // Read again at the press, so a note that has been deleted since the row was drawn opens
  // nothing.
  const note = here.app.calls.notes.get(id);
  if (!note) return;
  const title = titleOfNote(note);
  await showTextPopup(here, {
    icon: "stickyNote2",
    title: verbatim(title),
    ...(subtitle !== undefined && { subtitle: verbatim(subtitle) }),
    body: note.body,
    shareSubject: title,
    // The editor starts from the text read when the popup opened, and the id makes it change this
    // note instead of adding one.
    onEdit: () => openCallNoteEditor(here, { id, title, body: note.body }),
  });
}
