import type { PageProps } from "#core/pages.ts";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { PinQuestion, type PinQuestionProps } from "./pin-question.tsx";
import styles from "./pin-sheet.module.css";

interface PinSheetProps extends PinQuestionProps {
  message?: Words;
}

/** Asks for a PIN. True once it was accepted. */
export async function showPinSheet(here: Place, title: Words, sheet: PinSheetProps): Promise<boolean> {
  return (await showVelmuraSheet<PinSheetProps, boolean>(here, PinSheet, sheet, { title })) === true;
}

function PinSheet({ message, onSubmit, close, ...question }: PinSheetProps & PageProps<boolean>) {
  async function submit(pin: string): Promise<Words | undefined> {
    const refusal = await onSubmit(pin);
    if (refusal === undefined) close(true);
    return refusal;
  }
  return (
    <div className={styles.sheet}>
      {message !== undefined && <Text {...worded(message)} as="p" />}
      <PinQuestion {...question} onSubmit={submit} />
    </div>
  );
}
