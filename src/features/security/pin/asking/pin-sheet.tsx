/*
 * Shows a PIN question in a sheet and resolves to whether a PIN was accepted. A typed PIN passes
 * through two wrappers: the one inside the sheet closes it with true when no refusal comes back,
 * and the one outside keeps the promise of the check, so that with `acts` a result that arrives
 * after the sheet was closed still counts.
 */
import type { PageProps } from "#core/pages.ts";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { PinQuestion, type PinQuestionProps } from "./pin-question.tsx";
import styles from "./pin-sheet.module.css";

interface PinSheetProps extends PinQuestionProps {
  message?: Words;
}

/** Asks for a PIN. True once it was accepted. What is done with one that `acts` goes on though the sheet is closed, and so it counts. */
export async function showPinSheet(
  here: Place,
  title: Words,
  { acts = false, onSubmit, ...sheet }: PinSheetProps & { acts?: boolean },
): Promise<boolean> {
  let underWay: Promise<Words | undefined> | undefined;
  async function submit(pin: string): Promise<Words | undefined> {
    underWay = onSubmit(pin);
    // Cleared once the check has settled, so a sheet that is closed between two tries gives false
    // without waiting.
    return underWay.finally(() => {
      underWay = undefined;
    });
  }
  const props = { ...sheet, label: title, onSubmit: submit };
  const isAccepted = await showVelmuraSheet<PinSheetProps, boolean>(here, PinSheet, props, { title });
  if (isAccepted || !acts || !underWay) return isAccepted === true;
  // The sheet that would show a refusal is gone by now, so a snack shows it. A check that throws
  // makes this promise reject.
  const refusal = await underWay;
  if (refusal !== undefined) showVelmuraSnack(here, refusal, { kind: "error" });
  return refusal === undefined;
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
