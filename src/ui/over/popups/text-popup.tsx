/*
 * Shows a text in a dialog, where it can be copied, shared or edited as far as the caller allows.
 * `text` holds what was last saved and `edited` the draft; whether `edited` is undefined decides
 * between the reading view and the editor. Saving hands the draft to `onSaveText`, and makes it
 * the new `text` once no problem comes back. Without export, the buttons for copying and sharing
 * are left out, and the body refuses the events of copying and dragging.
 */
import { type SyntheticEvent, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { attempt } from "../../attempt.ts";
import { VelmuraButton, VelmuraButtonBar } from "../../elements/buttons/buttons.tsx";
import type { IconName } from "../../elements/icons/icon.tsx";
import type { Words } from "../../language/lang.ts";
import { scrollable } from "../../scrollable.ts";
import { IconOrb } from "../../settings/icon-orb.tsx";
import { Text, worded } from "../../text/text.tsx";
import { TextField } from "../../text/text-field.tsx";
import { useAction } from "../../use-action.ts";
import { useChangedForm } from "../../use-changed-form.ts";
import { openDialog } from "../dialogs/dialogs.tsx";
import { showVelmuraSnack } from "../notices/snacks.ts";
import type { Place } from "../place.ts";
import { usePlace } from "../place-scope.tsx";
import { SheetCloseButton } from "../sheets/corner-close.tsx";
import styles from "./text-popup.module.css";

interface TextPopupProps {
  icon: IconName;
  title: Words;
  subtitle?: Words;
  body: string;
  /** What it is called where it is shared. */
  shareSubject: string;
  /** Without it the text can be neither copied nor shared. */
  allowExport?: boolean;
  /** Edits it elsewhere, once this is closed. */
  onEdit?: () => unknown;
  /** Keeps what was edited in here. Gives a text for the user when it can't. */
  onSaveText?: (text: string) => Promise<string | undefined>;
}

/** Shows a longer text, such as a note or what was said in a call. */
export async function showTextPopup(here: Place, text: TextPopupProps): Promise<void> {
  await openDialog(here, TextPopup, text);
}

function TextPopup({
  icon,
  title,
  subtitle = "",
  body,
  shareSubject,
  allowExport = true,
  onEdit,
  onSaveText,
  close,
}: TextPopupProps & PageProps) {
  const here = usePlace();
  const { can, desk } = here.app.program.platform;
  // `body` is only the first value: a later one from the caller doesn't replace what is shown
  // here.
  const [text, setText] = useState(body);
  // Undefined means that the text is only being read. An empty string is a draft like any other,
  // so a text can be emptied and saved.
  const [edited, setEdited] = useState<string>();

  // A draft equal to the saved text is no change, so opening the editor without typing leaves the
  // form unchanged.
  useChangedForm(edited !== undefined && edited !== text);
  // The place may be gone by the time the copying or saving ends, and then nothing is announced.
  const showDone = (message: string) => here.gone || showVelmuraSnack(here, message, { kind: "success" });
  const copy = useAction(async () => {
    await desk.copy(text);
    showDone("Copied");
  });
  const share = useAction(() => desk.share({ title: shareSubject, text }));
  const save = useAction(async () => {
    if (edited === undefined) return;
    const problem = await onSaveText?.(edited);
    // Returns before the draft is dropped, so the editor stays open with what was typed and the
    // save can be tried again. When `onSaveText` throws, the lines below aren't reached either.
    if (problem) return showVelmuraSnack(here, problem, { kind: "error" });
    // This is the draft as it was when the save began. If "ab" was sent and the field says "abc"
    // by now, `text` becomes "ab" and the editor stays open with "abc".
    setText(edited);
    // What was typed meanwhile is still to be saved.
    setEdited((now) => (now === edited ? undefined : now));
    showDone("Saved");
  });

  function edit(): void {
    // When both are given, `onEdit` wins: only the other branch starts a draft, so `onSaveText`
    // then isn't called.
    if (onEdit) {
      close();
      attempt(here, onEdit);
    } else setEdited(text);
  }

  return (
    <div className={styles.popup}>
      <div className={styles.top}>
        <IconOrb name={icon} size={38} />
        <div>
          <Text {...worded(title)} as="h2" maxLines={2} />
          {subtitle !== "" && <Text {...worded(subtitle)} maxLines={1} className={styles.subtitle} />}
        </div>
        <SheetCloseButton />
      </div>
      <div ref={scrollable} className={styles.body} data-scrolls {...(!allowExport && sealed)}>
        {edited !== undefined ? (
          <TextField
            name={title}
            value={edited}
            onChange={setEdited}
            autofocus
            minLines={6}
            maxLines={Number.MAX_SAFE_INTEGER}
            className={styles.editor}
          />
        ) : text.trim() === "" ? (
          <Text as="p">— nothing here yet —</Text>
        ) : (
          <Text verbatim as="p" selectable={allowExport}>
            {text}
          </Text>
        )}
      </div>
      {edited !== undefined ? (
        <VelmuraButtonBar>
          <VelmuraButton
            label={save.busy ? "Saving…" : "Save"}
            icon="check"
            busy={save.busy}
            onPressed={save.run}
          />
          <VelmuraButton
            label="Cancel"
            icon="close"
            kind="secondary"
            onPressed={() => setEdited(undefined)}
          />
        </VelmuraButtonBar>
      ) : (
        <VelmuraButtonBar>
          {allowExport && <VelmuraButton label="Copy" icon="contentCopy" onPressed={copy.run} />}
          {allowExport && can.share && (
            <VelmuraButton label="Share" icon="share" kind="secondary" onPressed={share.run} />
          )}
          {(onEdit || onSaveText) && (
            <VelmuraButton label="Edit" icon="edit" kind="secondary" onPressed={edit} />
          )}
        </VelmuraButtonBar>
      )}
    </div>
  );
}

/** Blocks the events by which a text could be copied out. */
const refuse = (event: SyntheticEvent) => event.preventDefault();
/** On some desktops, to select a text is to copy it. */
function unselect({ target }: SyntheticEvent): void {
  // Collapsing a selection can raise the event again. By then its start equals its end, so this
  // test also keeps the handler from running in circles.
  if (!(target instanceof HTMLTextAreaElement) || target.selectionStart === target.selectionEnd) return;
  // The caret goes to the end of what was selected: a selection from 3 to 8 leaves it at 8.
  target.setSelectionRange(target.selectionEnd, target.selectionEnd);
}
/**
 * These sit on the body around the text, and reach the editor too, since its events bubble up to
 * there. Pasting isn't among them, so a draft can still be pasted into.
 */
const sealed = {
  onCopy: refuse,
  onCut: refuse,
  onDragStart: refuse,
  onContextMenu: refuse,
  onSelect: unselect,
};
