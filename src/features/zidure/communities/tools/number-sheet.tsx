import type { ReactNode } from "react";
import type { PageProps } from "#core/pages.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { v4TagOf } from "../../avatars/marks.ts";
import { WaveMark } from "../../avatars/wave-mark.tsx";
import styles from "./tools.module.css";

interface NumberSheetProps {
  /** What the user has to know before they choose. */
  about?: ReactNode;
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

function NumberSheet({ about, choices, close }: NumberSheetProps & PageProps<number>) {
  return (
    <>
      {about && <div className={styles.sheetText}>{about}</div>}
      {choices.map(([value, label, icon]) => (
        <SheetLine key={value} icon={icon} label={label} onTap={() => close(value)} />
      ))}
    </>
  );
}

/** For how many days this member may not post; 0 for no end. */
export function pickBlockPeriod(here: Place, member: string): Promise<number | undefined> {
  return chooseNumber(here, "Block from posting", {
    about: (
      <>
        <WaveMark mark={v4TagOf(member)} size={32} letters />
        <Text as="p">They can still read here. They cannot post or comment until the block ends.</Text>
      </>
    ),
    choices: [
      [1, "For 1 day", "timer"],
      [3, "For 3 days", "timer"],
      [7, "For 7 days", "timer"],
      [30, "For 30 days", "timer"],
      [0, "Until I unblock", "block"],
    ],
  });
}
