/*
 * Lets the user pick a month, day and year in a sheet, then scrolls the chat's list to the local
 * midnight of that day. The sheet holds the picked day as its state, and the helpers of
 * picked-day.ts limit the options and correct the day after each change.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { monthNames } from "#ui/language/time-labels.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { ValueBox } from "#ui/over/sheets/value-box.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Visit } from "../visit.ts";
import { dayOf, midnightOf, optionsFor, type PickedDay, withPart } from "./picked-day.ts";
import styles from "./sheets.module.css";

/**
 * Also the order of the boxes. Each part doubles as a key into the picked day and its options, so
 * the names must match PickedDay. Months count from 1, hence the minus one for the array of names.
 */
const parts = [
  { part: "month", title: "Month", labelOf: (month: number) => monthNames[month - 1] ?? "" },
  { part: "day", title: "Day", labelOf: String },
  { part: "year", title: "Year", labelOf: String },
] as const;

/** Asks for a day, and leads to the message that is nearest to its beginning. */
export async function showScrollToDatePicker(here: Place, { app, list }: Visit): Promise<void> {
  const props = { here, today: dayOf(app.clock.now()) };
  const day = await showVelmuraSheet<typeof props, PickedDay>(here, DateSheet, props, { title: "Scroll To" });
  // Cancel closes the sheet without a day, and the list then stays where it is.
  if (day) await list.scrollToDate(midnightOf(day));
}

function DateSheet({ here, today, close }: { here: Place; today: PickedDay } & PageProps<PickedDay>) {
  // Starts at today. Going from 31 March to February leaves 28 or 29, and going back to March
  // keeps that day, since the 31 isn't remembered.
  const [picked, setPicked] = useState(today);

  return (
    <div className={styles.date}>
      <Text as="p" data-told>
        Jumps to the nearest message on or around this date.
      </Text>
      <div className={styles.boxes}>
        {parts.map(({ part, ...box }) => (
          <ValueBox
            key={part}
            {...box}
            here={here}
            value={picked[part]}
            options={optionsFor(picked, today)[part]}
            onPicked={(value) => setPicked(withPart(picked, part, value))}
          />
        ))}
      </div>
      <VelmuraButtonBar>
        <VelmuraButton label="Scroll To" onPressed={() => close(picked)} />
        <VelmuraButton label="Cancel" kind="secondary" onPressed={() => close()} />
      </VelmuraButtonBar>
    </div>
  );
}
