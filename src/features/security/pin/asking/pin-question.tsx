import { useState } from "react";
import { logError } from "#platform/log-error.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { whyFailed } from "#ui/attempt.ts";
import type { Words } from "#ui/language/lang.ts";
import { appPin } from "../app-pin.ts";
import { PinEntry, type PinEntryProps } from "./pin-entry.tsx";
import { useLockout } from "./use-lockout.ts";

export interface PinQuestionProps extends Pick<PinEntryProps, "enabled" | "label" | "trailing"> {
  /** Gives what is wrong with the PIN, and it is asked for again; or nothing when it is the right one. */
  onSubmit: (pin: string) => Promise<Words | undefined>;
  length?: number;
  /** How long no PIN is taken. */
  lockoutMs?: () => number;
  hint?: Words;
  /** While a PIN is being looked at. */
  busyHint?: Words;
  /** What went wrong beside the pad. It stands until the next PIN is typed. */
  notice?: Words | undefined;
}

/** Asks for a PIN until it is the right one. */
export function PinQuestion({
  label,
  onSubmit,
  length = 6,
  lockoutMs = () => 0,
  hint,
  busyHint = hint,
  enabled = true,
  trailing,
  notice,
}: PinQuestionProps) {
  const { log } = useAppState();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<Words>();
  const [tries, setTries] = useState(0);
  const lockout = useLockout(lockoutMs);
  const locked = lockout > 0;

  async function submit(pin: string): Promise<void> {
    setBusy(true);
    setError(undefined);
    const refusal = await onSubmit(pin).catch((failure) => {
      logError(log, "pin_question", failure);
      return whyFailed(failure);
    });
    if (refusal === undefined) return;
    setBusy(false);
    // During a lockout the countdown is the only message, and no stale error should remain after it.
    setError(lockoutMs() > 0 ? undefined : refusal);
    setTries(tries + 1);
  }

  const wait = locked ? `Too many attempts. Try again in ${appPin.countdown(lockout)}` : undefined;
  return (
    <PinEntry
      key={`${tries} ${locked}`}
      label={label}
      length={length}
      onComplete={submit}
      enabled={enabled && !busy && !locked}
      trailing={trailing}
      error={enabled && !locked ? (notice ?? error) : undefined}
      hint={wait ?? (busy ? busyHint : hint)}
    />
  );
}
