import { minute } from "#core/durations.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";

/** The time, for a view that is to be drawn again every minute. */
export function useNow(): number {
  const { clock } = useAppState();
  useApp(() => Math.floor(clock.now() / minute));
  return clock.now();
}
