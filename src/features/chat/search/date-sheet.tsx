import { useLayoutEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { monthNames } from "#ui/language/time-labels.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Visit } from "../visit.ts";
import { dayOf, midnightOf, optionsFor, type PickedDay, withPart } from "./picked-day.ts";
import styles from "./sheets.module.css";

const parts = [
  { part: "month", title: "Month", labelOf: (month: number) => monthNames[month - 1] ?? "" },
  { part: "day", title: "Day", labelOf: String },
  { part: "year", title: "Year", labelOf: String },
] as const;

/** Asks for a day, and leads to the message that is nearest to its beginning. */
export async function showScrollToDatePicker(here: Place, { app, list }: Visit): Promise<void> {
  const props = { here, today: dayOf(app.clock.now()) };
  const day = await showVelmuraSheet<typeof props, PickedDay>(here, DateSheet, props, { title: "Scroll To" });
  if (day) await list.scrollToDate(midnightOf(day));
}

/** The pickers open from the chat's place: from this sheet's, they would be full-height popups and half empty. */
function DateSheet({ here, today, close }: { here: Place; today: PickedDay } & PageProps<PickedDay>) {
  const lang = useLang();
  const [picked, setPicked] = useState(today);

  async function pick({ part, title, labelOf }: (typeof parts)[number]): Promise<void> {
    const props = { options: optionsFor(picked, today)[part], labelOf, current: picked[part] };
    const value = await showVelmuraSheet<PickerProps, number>(here, Picker, props, { title });
    if (value !== undefined) setPicked(withPart(picked, part, value));
  }

  return (
    <div className={styles.date}>
      <Text as="p" data-told>
        Jumps to the nearest message on or around this date.
      </Text>
      <div className={styles.boxes}>
        {parts.map((one) => {
          const label = one.labelOf(picked[one.part]);
          return (
            <button
              key={one.part}
              type="button"
              className={styles.box}
              aria-haspopup="dialog"
              aria-label={[lang.tx(one.title), lang.tx(label)].join(": ")}
              onClick={() => pick(one)}
            >
              <Text maxLines={1}>{label}</Text>
            </button>
          );
        })}
      </div>
      <VelmuraButtonBar>
        <VelmuraButton label="Scroll To" onPressed={() => close(picked)} />
        <VelmuraButton label="Cancel" kind="secondary" onPressed={() => close()} />
      </VelmuraButtonBar>
    </div>
  );
}

interface PickerProps {
  options: readonly number[];
  labelOf: (option: number) => string;
  current: number;
}

function Picker({ options, labelOf, current, close }: PickerProps & PageProps<number>) {
  const chosen = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    const row = chosen.current;
    // Scrolls the chosen option to third from the top.
    row?.parentElement?.scrollTo({ top: row.offsetTop - 2 * row.offsetHeight });
    row?.focus({ preventScroll: true });
  }, []);
  return (
    <div className={styles.options}>
      {options.map((option) => (
        <button
          key={option}
          ref={option === current ? chosen : undefined}
          type="button"
          className={styles.option}
          aria-current={option === current}
          onClick={() => close(option)}
        >
          <Text>{labelOf(option)}</Text>
          {option === current && <Icon name="check" size={20} />}
        </button>
      ))}
    </div>
  );
}
