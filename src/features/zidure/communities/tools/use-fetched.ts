import { useEffect, useEffectEvent, useRef, useState } from "react";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";

interface Fetched<Value> {
  /** Nothing until the first answer has come. */
  readonly value: Value | undefined;
  readonly busy: boolean;
  reload(): Promise<void>;
}

/**
 * What a page fetches when it opens, and whenever it wants it anew. An older answer never replaces a newer one, and when there is none,
 * what was fetched before stays.
 */
export function useFetched<Value>(fetch: () => Promise<Value | undefined>): Fetched<Value> {
  const here = usePlace();
  const turn = useRef(0);
  const [value, setValue] = useState<Value>();
  const [busy, setBusy] = useState(true);

  async function reload(): Promise<void> {
    const own = ++turn.current;
    setBusy(true);
    await attempt(here, async () => {
      const fetched = await fetch();
      if (own === turn.current && fetched !== undefined) setValue(() => fetched);
    });
    if (own === turn.current) setBusy(false);
  }

  const begin = useEffectEvent(reload);
  useEffect(() => void begin(), []);
  return { value, busy, reload };
}
