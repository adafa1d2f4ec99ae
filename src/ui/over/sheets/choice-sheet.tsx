/*
 * Shows a titled sheet with one line for each choice, and gives the value of the line that was
 * tapped. `showChoices` opens `ChoiceSheet` as a modal in the colours of the menus, and the value
 * that a tap passes to `close` becomes its answer.
 */
import type { PageProps } from "#core/pages.ts";
import type { Words } from "../../language/lang.ts";
import { scrollable } from "../../scrollable.ts";
import { Text, worded } from "../../text/text.tsx";
import type { Place } from "../place.ts";
import styles from "./choice-sheet.module.css";
import { SheetLine, type SheetLineProps } from "./sheet-line.tsx";
import { SheetGrabber, showVelmuraModal } from "./sheets.tsx";

export interface Choice<Value>
  extends Pick<SheetLineProps, "icon" | "label" | "subtitle" | "danger" | "testId"> {
  /**
   * It is also the React key of its line, so no two choices in a sheet may share a value.
   */
  value: Value;
}

interface Choices<Value> {
  title: Words;
  /** For a title that people wrote. */
  verbatim?: boolean;
  choices: readonly Choice<Value>[];
}

/** Offers some things to do, and gives the one that was chosen once the sheet has closed. */
export function showChoices<Value extends string>(
  here: Place,
  choices: Choices<Value>,
): Promise<Value | undefined> {
  // The answer is undefined when the sheet is left without a choice, so callers have to handle
  // that as well.
  return showVelmuraModal<Choices<Value>, Value>(here, ChoiceSheet, choices, { menu: true });
}

function ChoiceSheet<Value extends string>({
  title,
  verbatim = false,
  choices,
  close,
}: Choices<Value> & PageProps<Value>) {
  return (
    <div className={styles.sheet}>
      <SheetGrabber />
      <Text {...worded(title)} verbatim={verbatim} as="h2" maxLines={1} className={styles.title} />
      <div ref={scrollable} className={styles.lines}>
        {choices.map(({ value, ...line }) => (
          <SheetLine key={value} {...line} onTap={() => close(value)} />
        ))}
      </div>
    </div>
  );
}
