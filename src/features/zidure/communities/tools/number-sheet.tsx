import type { PageProps } from "#core/pages.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./tools.module.css";

interface NumberSheetProps {
  text?: string;
  choices: readonly (readonly [value: number, label: string, icon: IconName])[];
}

/** Lets the user choose one of a few numbers, each under its own words. */
export function chooseNumber(
  here: Place,
  title: string,
  props: NumberSheetProps,
): Promise<number | undefined> {
  return showVelmuraSheet<NumberSheetProps, number>(here, NumberSheet, props, { title });
}

function NumberSheet({ text, choices, close }: NumberSheetProps & PageProps<number>) {
  return (
    <>
      {text && (
        <Text as="p" className={styles.sheetText}>
          {text}
        </Text>
      )}
      {choices.map(([value, label, icon]) => (
        <SheetLine key={value} icon={icon} label={label} onTap={() => close(value)} />
      ))}
    </>
  );
}

/** For how many days somebody may not post; 0 for no end. */
export function pickBlockPeriod(here: Place): Promise<number | undefined> {
  return chooseNumber(here, "Block from posting", {
    text: "They can still read here. They cannot post or comment until the block ends.",
    choices: [
      [1, "For 1 day", "timer"],
      [3, "For 3 days", "timer"],
      [7, "For 7 days", "timer"],
      [30, "For 30 days", "timer"],
      [0, "Until I unblock", "block"],
    ],
  });
}
