import { useRef, useState } from "react";
import { attempt } from "./attempt.ts";
import { usePlace } from "./over/place-scope.tsx";

/**
 * What a button does, for as long as it takes: `busy` is for the button, and further taps change nothing until it is
 * done. A failure is told by itself.
 *
 *     const save = useAction(() => app.handles.save(text));
 *     <VelmuraButton label="Save" busy={save.busy} onPressed={save.run} />
 */
export function useAction<Given extends unknown[]>(
  work: (...given: Given) => unknown,
): { busy: boolean; run: (...given: Given) => Promise<void> } {
  const here = usePlace();
  const [busy, setBusy] = useState(false);
  const underWay = useRef(false);

  async function run(...given: Given): Promise<void> {
    if (underWay.current) return;
    underWay.current = true;
    setBusy(true);
    await attempt(here, () => work(...given));
    underWay.current = false;
    setBusy(false);
  }

  return { busy, run };
}
