/*
 * Lets the user pick a day and a time of day in a sheet, and resolves with both merged into one
 * timestamp in milliseconds. The two are held as separate states that start from the same moment:
 * the stepper replaces only the day, the value boxes only the time. They meet when OK is pressed,
 * so neither control has to preserve the other's part.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { boxesOf } from "#features/pings/moments.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { ValueBox } from "#ui/over/sheets/value-box.tsx";
import { Text } from "#ui/text/text.tsx";
import { type DateUnit, stepValue, vidovArDay, vidovArStep, weekdayOf } from "./date-steps.ts";
import styles from "./vidovar-sheet.module.css";

interface WhenPickerProps {
  here: Place;
  current: number;
}

/** Gives the moment that was picked; nothing when the user left it. */
export function pickVidovArWhen(here: Place, current: number): Promise<number | undefined> {
  return showVelmuraSheet<WhenPickerProps, number>(
    here,
    WhenPicker,
    { here, current },
    { title: "VidovAr at" },
  );
}

function WhenPicker({ close, current, here }: WhenPickerProps & PageProps<number>) {
  // Read once, in the state initialiser, so re-renders keep the same earliest day and the same
  // reference moment for the boxes while the sheet is open.
  const [openedAt] = useState(() => here.app.clock.now());
  const [day, setDay] = useState(() => midnightOf(current));
  // A full timestamp, but its own date goes stale once the day is stepped; `pick` takes only hours
  // and minutes from it.
  const [time, setTime] = useState(current);
  const { ampm, hour, minute } = boxesOf(time, openedAt);

  function pick(): void {
    const date = new Date(day);
    const at = new Date(time);
    // Built from local calendar parts instead of adding hours to midnight, which would be off on a
    // day when the clocks change. Seconds are dropped: 5 March with a time of 14:30:45 gives 5
    // March 14:30:00.
    close(
      new Date(date.getFullYear(), date.getMonth(), date.getDate(), at.getHours(), at.getMinutes()).getTime(),
    );
  }

  return (
    <div className={styles.sheet}>
      <VidovArDateStepper day={day} earliest={openedAt} onChanged={setDay} />
      <div className={styles.time}>
        {Object.entries({ hour, minute, ampm }).map(([part, { choose, ...box }]) => (
          <ValueBox
            key={part}
            {...box}
            here={here}
            onPicked={(option) => setTime(choose(option))}
            testId={`vidovar-${part}`}
          />
        ))}
      </div>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="OK" icon="check" onPressed={pick} testId="vidovar-when-ok" />
      </VelmuraButtonBar>
    </div>
  );
}

/**
 * The key order is also the left-to-right order of the stepper's columns.
 */
const units: Readonly<Record<DateUnit, string>> = { date: "Date", month: "Month", year: "Year" };

interface DateStepperProps {
  /** The midnight at which the chosen day begins. */
  day: number;
  /** No earlier day can be chosen than that of this moment. */
  earliest: number;
  onChanged: (day: number) => void;
}

function VidovArDateStepper({ day, earliest, onChanged }: DateStepperProps) {
  const lang = useLang();
  const button = (unit: DateUnit, step: 1 | -1) => {
    // The unit fills {0} in lower case, so a forward step on the month is labelled "Next month".
    const [icon, word, key] =
      step === 1
        ? (["chevronRight", "Next {0}", "next"] as const)
        : (["chevronLeft", "Previous {0}", "prev"] as const);
    return (
      <IconButton
        icon={icon}
        size={22}
        label={lang.tx(word, [units[unit].toLowerCase()])}
        className={styles.step}
        data-testid={`vidovar-${unit}-${key}`}
        onClick={() => onChanged(vidovArStep(day, unit, step, earliest))}
      />
    );
  };
  return (
    <div className={styles.stepper}>
      {(Object.keys(units) as DateUnit[]).map((unit) => (
        <div key={unit} className={styles.unit}>
          {button(unit, -1)}
          <div role="status">
            <Text className={styles.label}>{units[unit]}</Text>
            <Text className={styles.value} data-testid={`vidovar-${unit}-value`}>
              {stepValue(day, unit)}
            </Text>
          </div>
          {button(unit, 1)}
        </div>
      ))}
      <Text role="status" className={styles.weekday} data-testid="vidovar-weekday">
        {weekdayOf(day)}
      </Text>
    </div>
  );
}

/**
 * The month stays zero-based, as `Date` gives it: 14:30 on 5 March passes 2 and 5.
 */
function midnightOf(time: number): number {
  const date = new Date(time);
  return vidovArDay(date.getFullYear(), date.getMonth(), date.getDate());
}
