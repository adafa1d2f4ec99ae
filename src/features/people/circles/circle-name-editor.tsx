/*
 * Opens a sheet with one text field that either creates a circle or renames one, depending on
 * whether an existing circle is passed in. Saving trims the text, checks it for a refusal, writes
 * it through the circles store and closes the sheet with the resulting circle. A refusal is shown
 * at the field and leaves the sheet open.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { CircleDef } from "#records/circle.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { charactersIn } from "#ui/text/character-count.ts";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./circle-sheets.module.css";
import { circleNameRefusal, longestCircleName } from "./circle-words.ts";

interface EditorProps {
  /**
   * Undefined means a new circle is being made; this also decides the title, the button label and
   * the starting text.
   */
  existing: CircleDef | undefined;
}

/** Gives the circle that was made or renamed, or nothing when the user left. */
export function showCircleNameEditor(here: Place, existing?: CircleDef): Promise<CircleDef | undefined> {
  const title = existing ? "Rename circle" : "New circle";
  return showVelmuraSheet<EditorProps, CircleDef | undefined>(
    here,
    CircleNameEditor,
    { existing },
    { title },
  );
}

function CircleNameEditor({ existing, close }: EditorProps & PageProps<CircleDef | undefined>) {
  const { app } = usePlace();
  const [text, setText] = useState(existing?.name ?? "");
  const [problem, setProblem] = useState<Words>();
  // Counted with the same function the field uses for its limit, so the counter and the limit
  // agree.
  const count = charactersIn(text);

  function edit(written: string): void {
    // A refusal applies to the text that was checked, so any edit clears it.
    setProblem(undefined);
    setText(written);
  }

  const save = useAction(async () => {
    // The trimmed name is what gets checked and stored, while the counter includes outer spaces: "
    // Fam " counts as 5 but is saved as 3 characters.
    const name = text.trim();
    const refusal = circleNameRefusal(app, name, existing);
    if (refusal) return setProblem(refusal);
    if (!existing) return close(await app.circles.createCircle(name));
    await app.circles.renameCircle(existing.id, name);
    // Looked up again by id so the caller gets the circle as the store holds it after the rename,
    // not the record the sheet was opened with.
    close(app.circles.circle(existing.id));
  });

  return (
    <div className={styles.editor}>
      <TextField
        name="Circle name"
        hint="Frenz, for friends, Fam for Family"
        value={text}
        onChange={edit}
        maxLength={longestCircleName}
        lengthOf={charactersIn}
        problem={problem}
        capitalization="words"
        autofocus
      />
      <Text verbatim className={styles.counter}>{`${count}/${longestCircleName}`}</Text>
      <Text as="p" className={styles.note}>
        A circle groups your :Handles. Each chat keeps its own settings.
      </Text>
      <VelmuraButtonBar>
        <VelmuraButton
          label={existing ? "Save" : "Create"}
          icon="check"
          busy={save.busy}
          onPressed={save.run}
        />
      </VelmuraButtonBar>
    </div>
  );
}
