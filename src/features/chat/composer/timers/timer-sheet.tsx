/*
 * Asks for a timer in a sheet and gives back the chosen seconds. The question passes from
 * pickTimer to TimerSheet as props, and a tap on a choice closes the sheet with that choice's
 * seconds, which settles the promise. TimerMenu is the frame with icon and title, exported so that
 * other menus can share the look.
 */
import type { PropsWithChildren } from "react";
import type { PageProps } from "#core/pages.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./timer-sheet.module.css";
import type { TimerChoice } from "./timers.ts";

/**
 * The seconds serve as React keys, so no two choices of one question may have the same.
 */
interface TimerQuestion {
  title: string;
  note: string;
  choices: readonly TimerChoice[];
  /**
   * Matched by equality with the seconds of the choices. A value that isn't among them, such as 90
   * with the message timers, marks no button.
   */
  current: number;
  /** The timer of a single message has a colour of its own. */
  single?: boolean;
}

/** Gives the seconds that the user chose. */
export function pickTimer(here: Place, question: TimerQuestion): Promise<number | undefined> {
  return showVelmuraModal(here, TimerSheet, question, { menu: true });
}

function TimerSheet({
  title,
  note,
  choices,
  current,
  single = false,
  close,
}: TimerQuestion & PageProps<number>) {
  return (
    <TimerMenu title={title} single={single}>
      <Text as="p" className={styles.note}>
        {note}
      </Text>
      {choices.map(([label, seconds]) => (
        <button
          key={seconds}
          type="button"
          className={styles.choice}
          aria-pressed={seconds === current}
          onClick={() => close(seconds)}
        >
          {seconds === current ? (
            <GradientIcon name="checkCircle" size={22} />
          ) : (
            <Icon name="radioButtonUnchecked" size={22} />
          )}
          <Text className={styles.label}>{label}</Text>
        </button>
      ))}
    </TimerMenu>
  );
}

/** What the sheets about vanishing messages have in common. */
export function TimerMenu({
  title,
  single,
  children,
}: PropsWithChildren<Pick<TimerQuestion, "title" | "single">>) {
  return (
    <div className={styles.menu}>
      <div className={styles.head}>
        {single ? <Icon name="timer" size={20} /> : <GradientIcon name="timer" size={20} />}
        <Text as="h2">{title}</Text>
      </div>
      {children}
    </div>
  );
}
