import { useEffect, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";

/** How long no PIN is taken, in milliseconds. The view is drawn again each second until that is over. */
export function useLockout(remaining: () => number): number {
  const { clock } = useAppState();
  const [, draw] = useState(0);
  const left = remaining();
  const locked = left > 0;
  useEffect(() => {
    if (!locked) return undefined;
    const ticking = clock.every(1000, () => draw((ticks) => ticks + 1));
    return () => ticking.stop();
  }, [clock, locked]);
  return left;
}
