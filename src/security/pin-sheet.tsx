/*
 * Puts up a sheet that takes a PIN and tells the caller whether one was accepted. Each complete
 * entry goes to `onSubmit`: a refusal comes back as words and leaves the sheet open for another
 * try, while an accepted PIN closes it with true. The entry is disabled while an answer is awaited
 * or a lockout runs.
 */
import { useState } from "react";
import type { PageProps } from "../app/pages.ts";
import type { Words } from "../language/lang.ts";
import { logError } from "../platform/log-error.ts";
import { useAppState } from "../ui/app-scope.tsx";
import type { Place } from "../ui/over/place.ts";
import { showVelmuraSheet } from "../ui/over/sheets.tsx";
import { Text, worded } from "../ui/text/text.tsx";
import { appPin } from "./app-pin.ts";
import { PinEntry } from "./pin-entry.tsx";
import styles from "./pin-sheet.module.css";
import { useLockout } from "./use-lockout.ts";

interface PinSheetProps {
  /** Gives what is wrong with the PIN, and the sheet stays; or nothing when it is the right one. */
  onSubmit: (pin: string) => Promise<Words | undefined>;
  message?: Words;
  length?: number;
  /** How long no PIN is taken. */
  lockoutMs?: () => number;
}

/** Asks for a PIN. True once it was accepted. */
export async function showPinSheet(here: Place, title: Words, sheet: PinSheetProps): Promise<boolean> {
  // Whatever isn't exactly true, such as a sheet that ends without a result, counts as not
  // accepted.
  return (await showVelmuraSheet<PinSheetProps, boolean>(here, PinSheet, sheet, { title })) === true;
}

function PinSheet({
  onSubmit,
  message,
  length = 6,
  lockoutMs = () => 0,
  close,
}: PinSheetProps & PageProps<boolean>) {
  const { log } = useAppState();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<Words>();
  const [tries, setTries] = useState(0);
  const lockout = useLockout(lockoutMs);

  async function submit(pin: string): Promise<void> {
    setBusy(true);
    setError(undefined);
    // A check that fails becomes a refusal too, so that the sheet doesn't stay busy for good.
    const refusal = await onSubmit(pin).catch((failure) => {
      logError(log, "pin_sheet", failure);
      return "Something went wrong. Try again.";
    });
    if (refusal === undefined) return close(true);
    setBusy(false);
    setError(refusal);
    // Part of the key of `PinEntry`: a new number makes React mount a fresh one, without the state
    // of the former.
    setTries(tries + 1);
  }

  const locked = lockout > 0;
  return (
    <div className={styles.sheet}>
      {message !== undefined && <Text {...worded(message)} as="p" />}
      <PinEntry
        key={`${tries} ${locked}`}
        length={length}
        onComplete={submit}
        enabled={!busy && !locked}
        error={locked ? undefined : error}
        hint={locked ? `Too many attempts. Try again in ${appPin.countdown(lockout)}` : undefined}
      />
    </div>
  );
}
