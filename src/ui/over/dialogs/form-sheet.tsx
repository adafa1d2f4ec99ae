import { type ReactNode, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { sameData } from "#core/same-data.ts";
import { DialogPrimaryAction, TextButton, VelmuraButtonBar } from "../../elements/buttons/buttons.tsx";
import { GradientIcon } from "../../elements/buttons/gradient.tsx";
import type { IconName } from "../../elements/icons/icon.tsx";
import type { Words } from "../../language/lang.ts";
import { Text, worded } from "../../text/text.tsx";
import { useAction } from "../../use-action.ts";
import { useChangedForm } from "../../use-changed-form.ts";
import type { Place } from "../place.ts";
import { SheetCloseButton } from "../sheets/corner-close.tsx";
import { showVelmuraModal } from "../sheets/sheets.tsx";
import styles from "./form-sheet.module.css";

export interface FormSheetProps<Fields> {
  icon: IconName;
  title: Words;
  note?: Words | undefined;
  confirmLabel: Words;
  /** What the fields hold at first. */
  initial: Fields;
  /** Draws the fields, and tells by `change` what they hold from now on. `enter` does what the button does. */
  form: (fields: Fields, change: (fields: Fields) => void, enter: () => void) => ReactNode;
  /** Gives what is wrong, and the sheet stays; or nothing when it is done. */
  submit: (fields: Fields) => Promise<Words | undefined>;
}

/** Lets the user fill in a form. True once it was accepted. */
export async function velmuraFormSheet<Fields>(here: Place, form: FormSheetProps<Fields>): Promise<boolean> {
  return (await showVelmuraModal<FormSheetProps<Fields>, boolean>(here, FormSheet, form)) === true;
}

function FormSheet<Fields>({
  icon,
  title,
  note,
  confirmLabel,
  initial,
  form,
  submit,
  close,
}: FormSheetProps<Fields> & PageProps<boolean>) {
  const [fields, change] = useState(initial);
  const [problem, setProblem] = useState<Words>();
  useChangedForm(!sameData(fields, initial));
  const { busy, run } = useAction(async () => {
    setProblem(undefined);
    const refusal = await submit(fields);
    if (refusal === undefined) close(true);
    else setProblem(refusal);
  });

  return (
    <div className={styles.sheet}>
      <div className={styles.top}>
        <GradientIcon name={icon} size={22} />
        <Text {...worded(title)} as="h2" maxLines={1} />
        <SheetCloseButton />
      </div>
      {note !== undefined && <Text {...worded(note)} as="p" className={styles.note} />}
      {form(fields, change, run)}
      {problem !== undefined && <Text {...worded(problem)} as="p" role="alert" className={styles.problem} />}
      <VelmuraButtonBar>
        <DialogPrimaryAction label={confirmLabel} busy={busy} onPressed={run} />
        <TextButton label="Cancel" onPressed={() => close(false)} />
      </VelmuraButtonBar>
    </div>
  );
}
