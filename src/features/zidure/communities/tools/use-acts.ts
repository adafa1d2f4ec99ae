import { useRef, useState } from "react";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";

interface Acts {
  /** The names of those that are under way. */
  readonly busy: ReadonlySet<string>;
  /** Does nothing while one of the same name is under way. A failure is told. */
  run(name: string, work: () => Promise<void>): Promise<void>;
}

/** What is being done with the rows of a list. It is kept beside the list, which drops rows that are out of sight. */
export function useActs(): Acts {
  const here = usePlace();
  const underWay = useRef(new Set<string>());
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());

  async function run(name: string, work: () => Promise<void>): Promise<void> {
    if (underWay.current.has(name)) return;
    underWay.current.add(name);
    setBusy(new Set(underWay.current));
    await attempt(here, work);
    underWay.current.delete(name);
    setBusy(new Set(underWay.current));
  }

  return { busy, run };
}
