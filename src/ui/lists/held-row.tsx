import { createContext, type ReactNode, useCallback, useContext, useLayoutEffect, useState } from "react";

type Hold = (row: string, on: boolean) => void;

const HeldRow = createContext<((on: boolean) => void) | undefined>(undefined);

/** For a list that draws only what is in sight: the key of the one row that stays drawn wherever it is. */
export function useHeldRow(): [held: string | undefined, hold: Hold] {
  const [held, setHeld] = useState<string>();
  const hold = useCallback<Hold>(
    (row, on) => setHeld((before) => (on ? row : before === row ? undefined : before)),
    [],
  );
  return [held, hold];
}

/** Around what such a list draws in a row. */
export function RowScope({ row, hold, children }: { row: string; hold: Hold; children: ReactNode }) {
  const holdThis = useCallback((on: boolean) => hold(row, on), [row, hold]);
  return <HeldRow value={holdThis}>{children}</HeldRow>;
}

/** While this holds, the row around this view isn't taken away when it is scrolled out of sight. */
export function useHoldsRow(holds: boolean): void {
  const hold = useContext(HeldRow);
  useLayoutEffect(() => {
    if (!holds) return;
    hold?.(true);
    return () => hold?.(false);
  }, [holds, hold]);
}
