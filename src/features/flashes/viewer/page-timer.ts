import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";

/** How long a text or a photo is shown, in milliseconds. */
export const pageLasts = 5000;

/**
 * Counts a page down on the account's clock, and gives the whole seconds that are left. It stands while it doesn't run, and
 * begins anew with each new `page`. The bar above is drawn by CSS, so that nothing has to be drawn in between.
 */
export function usePageTimer(page: string, runs: boolean, onDone: () => void): number {
  const { clock } = useAppState();
  const left = useRef({ page, ms: pageLasts });
  const [seconds, setSeconds] = useState(pageLasts / 1000);
  const done = useEffectEvent(onDone);
  useEffect(() => {
    if (left.current.page !== page) left.current = { page, ms: pageLasts };
    const counting = left.current;
    setSeconds(Math.ceil(counting.ms / 1000));
    if (!runs || counting.ms <= 0) return;
    const began = clock.steady();
    const before = counting.ms;
    const tick = () => {
      // By the steps that were waited for: a timer may come a little early.
      at += step;
      counting.ms = before - at;
      setSeconds(Math.ceil(counting.ms / 1000));
      if (counting.ms <= 0) return done();
      step = 1000;
      timer = clock.after(began + at + step - clock.steady(), tick);
    };
    let at = 0;
    let step = before % 1000 || 1000;
    let timer = clock.after(step, tick);
    return () => {
      timer.stop();
      counting.ms = Math.max(0, Math.min(counting.ms, before - (clock.steady() - began)));
    };
  }, [clock, page, runs]);
  return seconds;
}
