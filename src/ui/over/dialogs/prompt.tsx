import type { ComponentProps } from "react";
import type { Words } from "../../language/lang.ts";
import { TextField } from "../../text/text-field.tsx";
import type { Place } from "../place.ts";
import { type FormSheetProps, velmuraFormSheet } from "./form-sheet.tsx";

type Field = Pick<
  ComponentProps<typeof TextField>,
  "hint" | "capitalization" | "keyboardType" | "maxLength" | "maxLines" | "obscure"
>;

interface PromptProps extends Field, Pick<FormSheetProps<string>, "icon" | "title" | "note"> {
  confirmLabel?: Words;
  /** The text to begin with. */
  initial?: string;
  allowEmpty?: boolean;
  /** Gives what is wrong with a text, or nothing when it may be kept. */
  validate?: (text: string) => Promise<Words | undefined>;
}

/** Asks for one text. Gives it without the blanks around it, or nothing when the user left. */
export async function velmuraPrompt(
  here: Place,
  {
    icon,
    title,
    note,
    confirmLabel = "Save",
    initial = "",
    allowEmpty = false,
    validate,
    ...field
  }: PromptProps,
): Promise<string | undefined> {
  let accepted: string | undefined;
  const saved = await velmuraFormSheet(here, {
    icon,
    title,
    note,
    confirmLabel,
    initial,
    form: (text, change, enter) => (
      <TextField name={title} value={text} onChange={change} onEnter={enter} autofocus bare {...field} />
    ),
    submit: async (written) => {
      const text = written.trim();
      if (text === "" && !allowEmpty) return "Nothing to save yet.";
      const refusal = await validate?.(text);
      if (refusal === undefined) accepted = text;
      return refusal;
    },
  });
  return saved ? accepted : undefined;
}
