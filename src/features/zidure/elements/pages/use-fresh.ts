import { useEffect, useEffectEvent, useState } from "react";
import { useAppState, useSelected } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";
import { useAction } from "#ui/use-action.ts";

const pause = 30_000;

export interface Answer {
  /** Why it couldn't be had. */
  readonly problem: string | undefined;
}

/**
 * Fetches what a page shows once the user has it before them, and then again and again for as long as they do. `fetch` gives what went
 * wrong, if anything did. The answer is the first one, and after trouble the next: whoever has read something isn't told later
 * that it couldn't be had.
 */
export function useFresh(fetch: () => Promise<string | undefined>): Answer | undefined {
  const { clock, program } = useAppState();
  const { front } = program.platform;
  const isInFront = useSelected(front.follow, () => front.inFront);
  const isSeen = useInSight() && isInFront;
  const [answer, setAnswer] = useState<Answer>();
  const { run } = useAction(async () => {
    const problem = await fetch();
    setAnswer((last) => (last && !last.problem ? last : { problem }));
  });
  const look = useEffectEvent(() => void run());
  useEffect(() => {
    if (!isSeen) return;
    look();
    const timer = clock.every(pause, () => look());
    return () => timer.stop();
  }, [clock, isSeen]);
  return answer;
}
