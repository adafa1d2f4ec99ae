import { type DependencyList, useEffect, useState } from "react";
import { sameValues } from "#core/same-data.ts";
import { logError } from "#platform/log-error.ts";
import { useAppState } from "./app-scope.tsx";

interface Read<Found> {
  /** Nothing until the first answer has come, and where reading has failed. */
  readonly value: Found | undefined;
  /** The answer to what `about` says now is still on its way. */
  readonly busy: boolean;
}

/**
 * What a view reads to show it, when it appears and again whenever something in `about` changes:
 *
 *     const { busy, value: figures } = useRead(() => app.storageUse.figuresOf(chat), [app, chat]);
 *
 * The value before stays until the next one is there. Where it would be wrong by then, show nothing while this is busy, or
 * give the view a `key`. `read` gets that value too, and a signal that ends with the view, or once something else is wanted.
 * A failure is logged, and reads as nothing; one that the user should hear of belongs into `useAction`.
 */
export function useRead<Found>(
  read: (unwanted: AbortSignal, before: Found | undefined) => Promise<Found | undefined>,
  about: DependencyList,
): Read<Found> {
  const { ended, log } = useAppState();
  const [answer, setAnswer] = useState<{ about?: DependencyList; value?: Found | undefined }>({});

  useEffect(() => {
    const unwanted = new AbortController();
    async function ask(): Promise<void> {
      let value: Found | undefined;
      try {
        value = await read(unwanted.signal, answer.value);
      } catch (error) {
        if (!unwanted.signal.aborted && !ended.aborted) logError(log, "read_fail", error);
      }
      if (!unwanted.signal.aborted) setAnswer({ about, value });
    }
    void ask();
    return () => unwanted.abort();
    // biome-ignore lint/correctness/useExhaustiveDependencies: the linter checks it where this hook is called
  }, about);

  return { value: answer.value, busy: !sameValues(answer.about, about, Object.is) };
}
