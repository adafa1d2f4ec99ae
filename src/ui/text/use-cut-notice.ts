import { useEffect, useEffectEvent, useState } from "react";
import { showVelmuraSnack } from "../over/notices/snacks.ts";
import { usePlace } from "../over/place-scope.tsx";
import { charactersIn } from "./character-count.ts";

interface Change {
  readonly field: HTMLElement;
  /** What stood in the field before. */
  readonly old: string;
  readonly typed: string;
  readonly kept: string;
}

/** For a field that takes only so much. It gives what to call with each change: whoever has pasted too much is told at once. */
export function useCutNotice(write: (text: string) => void): (change: Change) => void {
  const here = usePlace();
  const [cut, setCut] = useState<Change>();
  const undo = useEffectEvent(({ field, old }: Change) => {
    write(old);
    // The click has taken the cursor, and the user writes on.
    field.focus();
  });
  // Until the next change, which an "Undo" would take back as well.
  useEffect(() => {
    if (!cut) return undefined;
    const { snacks } = here.app;
    showVelmuraSnack(here, ["Only the first {0} characters fit", charactersIn(cut.kept)], {
      action: { label: "Undo", run: () => undo(cut) },
    });
    const notice = snacks.shown;
    return () => notice && snacks.dismiss(notice);
  }, [cut, here]);
  return (change) => {
    const { kept, old, typed } = change;
    // Who types sees that no more letters come, and nothing changes. Of what is pasted, even the last one may be missed.
    const isPaste =
      kept.length < typed.length && (kept !== old || charactersIn(typed) - charactersIn(old) > 1);
    setCut(isPaste ? change : undefined);
  };
}
