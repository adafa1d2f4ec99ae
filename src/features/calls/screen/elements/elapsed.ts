import { useEffect, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";

/** "04:07", and from an hour on "1:05:09". */
export function elapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const hours = Math.floor(seconds / 3600);
  const rest = [Math.floor(seconds / 60) % 60, seconds % 60].map((part) => String(part).padStart(2, "0"));
  return [...(hours > 0 ? [hours] : []), ...rest].join(":");
}

/** How long a call has lasted, drawn anew at each of its full seconds. It stands still while `runs` is false. */
export function useElapsed(connectedAt: number | undefined, runs = true): string | undefined {
  const { clock } = useAppState();
  const [now, setNow] = useState(() => clock.now());
  useEffect(() => {
    if (connectedAt === undefined || !runs) return;
    let timer = clock.after(0, tick);
    function tick(): void {
      const time = clock.now();
      setNow(time);
      timer = clock.after(1000 - (Math.max(0, time - (connectedAt ?? 0)) % 1000), tick);
    }
    return () => timer.stop();
  }, [clock, connectedAt, runs]);
  return connectedAt === undefined ? undefined : elapsed(now - connectedAt);
}
