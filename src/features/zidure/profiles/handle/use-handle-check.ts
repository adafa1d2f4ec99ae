import { useEffect, useRef, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";

const rule = /^[a-z0-9_]{3,24}$/;
/** So long after the last key the service is asked. */
const pause = 450;

export type HandleCheck =
  | { readonly state: "malformed" | "checking" | "free" | "unknown" }
  | { readonly state: "taken"; readonly reason: string; readonly suggestions: readonly string[] };

/** Asks whether an @handle can be had, while the user types. Each new object asks again. */
export function useHandleCheck(asked: { readonly handle: string } | undefined): HandleCheck {
  const { clock, zidure } = useAppState();
  const [answer, setAnswer] = useState<{ asked: object; check: HandleCheck }>();
  const latest = useRef(asked);
  useEffect(() => {
    latest.current = asked;
    if (!asked || !rule.test(asked.handle)) return;
    const timer = clock.after(pause, async () => {
      const found = await zidure.profile.checkHandle(asked.handle);
      // An answer that comes after further keys is about another text.
      if (latest.current === asked) setAnswer({ asked, check: read(found) });
    });
    return () => {
      timer.stop();
      latest.current = undefined;
    };
  }, [asked, clock, zidure]);
  if (!asked || !rule.test(asked.handle)) return { state: "malformed" };
  return answer?.asked === asked ? answer.check : { state: "checking" };
}

/** Nobody can be asked offline: then creating the handle will tell. */
function read(
  found: { available: boolean; reason: string; suggestions: readonly string[] } | undefined,
): HandleCheck {
  if (!found) return { state: "unknown" };
  return found.available ? { state: "free" } : { ...found, state: "taken" };
}
