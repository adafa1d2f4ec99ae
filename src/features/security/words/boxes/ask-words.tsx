/*
 * Asks for secret words in a sheet with one text field. What is typed lives in the state of the
 * sheet until its button closes it with the text; askWords then trims that and hands it to its
 * caller.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import styles from "./ask-words.module.css";

interface WordsProps {
  note: Words;
  hint: string;
  lines: number;
  enter: string;
}

/** Lets the user type secret words. Nothing when there were none. */
export async function askWords(here: Place, title: string, words: WordsProps): Promise<string | undefined> {
  const typed = await showVelmuraSheet<WordsProps, string>(here, WordsField, words, { title });
  // Blank text counts as none: "  " trims to "", which becomes undefined, just as when the sheet
  // gives nothing back.
  return typed?.trim() || undefined;
}

/**
 * The field starts at the given lines and may grow to five, but one line stays one line.
 */
function WordsField({ note, hint, lines, enter, close }: WordsProps & PageProps<string>) {
  const [words, setWords] = useState("");
  return (
    <div className={styles.words}>
      <Text {...worded(note)} as="p" />
      <TextField
        name={note}
        value={words}
        onChange={setWords}
        hint={hint}
        minLines={lines}
        maxLines={lines > 1 ? 5 : 1}
        autofocus
        plain
      />
      <VelmuraButtonBar>
        <VelmuraButton label={enter} onPressed={() => close(words)} />
      </VelmuraButtonBar>
    </div>
  );
}
