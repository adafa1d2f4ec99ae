/*
 * Asks for the weekday and time of the weekly backup in a sheet. The sheet works on a draft of its
 * own, so the plan stays as it was until OK hands the draft back through the promise. The hour is
 * kept from 0 to 23 throughout, and is split into a 12-hour number and a half of the day just for
 * show.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { DialogPrimaryAction, TextButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { ValueBox } from "#ui/over/sheets/value-box.tsx";
import { Text } from "#ui/text/text.tsx";
import type { BackupPlan } from "../schedule/backup-plan.ts";
import styles from "./backup.module.css";
import { weekdayNames } from "./labels.ts";

/**
 * The part of the plan that this sheet may change; whoever asked has to merge it into the rest.
 */
type DayAndTime = Pick<BackupPlan, "hour" | "minute" | "weekday">;

/** Nothing when the user leaves it as it was. */
export function askDayAndTime(here: Place, plan: DayAndTime): Promise<DayAndTime | undefined> {
  // The place is given twice: the sheet opens over it, and the sheet's own value boxes need it to
  // open theirs.
  return showVelmuraSheet<{ here: Place; plan: DayAndTime }, DayAndTime>(
    here,
    DayTimeSheet,
    { here, plan },
    { title: "Back up at" },
  );
}

/**
 * Takes how many numbers, not the last one: upTo(12, 1) runs from 1 to 12, and upTo(60) from 0 to
 * 59.
 */
const upTo = (count: number, first = 0) => Array.from({ length: count }, (_, index) => first + index);

/**
 * Hour 14 has the half 12 and shows 2 PM. Picking 12 gives 12 % 12 + 12 = 12, which is noon;
 * picking AM instead gives 14 % 12 + 0 = 2. Hour 0 would show as 0, so it falls back to 12.
 */
function DayTimeSheet({ here, plan, close }: { here: Place; plan: DayAndTime } & PageProps<DayAndTime>) {
  const [{ hour, minute, weekday }, set] = useState(plan);
  // Builds on the latest draft, so changing one part keeps the other two.
  const change = (changes: Partial<DayAndTime>) => set((before) => ({ ...before, ...changes }));
  const half = hour < 12 ? 0 : 12;
  return (
    <div className={styles.dayTime}>
      <BackupDayStepper day={weekday} onChanged={(day) => change({ weekday: day })} />
      <div className={styles.time}>
        <ValueBox
          here={here}
          title="Hour"
          value={hour % 12 || 12}
          options={upTo(12, 1)}
          labelOf={String}
          onPicked={(picked) => change({ hour: (picked % 12) + half })}
          testId="backup-hour"
        />
        <ValueBox
          here={here}
          title="Minute"
          value={minute}
          options={upTo(60)}
          labelOf={(option) => String(option).padStart(2, "0")}
          onPicked={(picked) => change({ minute: picked })}
          testId="backup-minute"
        />
        <ValueBox
          here={here}
          title="AM / PM"
          value={half}
          options={[0, 12]}
          labelOf={(option) => (option ? "PM" : "AM")}
          onPicked={(picked) => change({ hour: (hour % 12) + picked })}
          testId="backup-half"
        />
      </div>
      <VelmuraButtonBar>
        <DialogPrimaryAction
          label="OK"
          onPressed={() => close({ hour, minute, weekday })}
          testId="backup-time-ok"
        />
        <TextButton label="Cancel" onPressed={() => close()} />
      </VelmuraButtonBar>
    </div>
  );
}

/** From Monday, which is 1, to Sunday, and around. */
function BackupDayStepper({ day, onChanged }: { day: number; onChanged: (day: number) => void }) {
  // Days count from 1 and the names from 0, hence the day less one. The ends are joined: before 1
  // comes 7, and after 7 comes 1.
  return (
    <div className={styles.stepper}>
      <IconButton
        icon="chevronLeft"
        label="Previous day"
        data-testid="backup-day-prev"
        onClick={() => onChanged(day === 1 ? 7 : day - 1)}
      />
      <Text role="status" data-testid="backup-day-name">
        {weekdayNames[day - 1] ?? ""}
      </Text>
      <IconButton
        icon="chevronRight"
        label="Next day"
        data-testid="backup-day-next"
        onClick={() => onChanged(day === 7 ? 1 : day + 1)}
      />
    </div>
  );
}
