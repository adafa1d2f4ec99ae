import { type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import { useAppState, useSelected } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";

/** How finely it is followed how much can be seen. */
const steps = Array.from({ length: 21 }, (_, step) => step / 20);
/** What lies above may go without anything here moving. */
const lookAgain = 1000;

/** Calls `onSeen` once, when half of what is in it, or half a window of it, is before the user's eyes. */
export function OnScreen({ onSeen, children }: { onSeen: () => void; children: ReactNode }) {
  const { clock, program } = useAppState();
  const { front } = program.platform;
  const ground = useRef<HTMLDivElement>(null);
  const isSeen = useRef(false);
  const uncovered = useInSight();
  const awake = useSelected(front.follow, () => front.visible);
  const tell = useEffectEvent(onSeen);

  useEffect(() => {
    const element = ground.current;
    if (!element || !uncovered || !awake || isSeen.current) return;
    function look(): void {
      if (isSeen.current || !element || !isBeforeEyes(element)) return;
      isSeen.current = true;
      stop();
      tell();
    }
    const timer = clock.every(lookAgain, look);
    const observer = new IntersectionObserver(look, { threshold: steps });
    const stop = () => {
      observer.disconnect();
      timer.stop();
    };
    observer.observe(element);
    return stop;
  }, [awake, clock, uncovered]);

  return <div ref={ground}>{children}</div>;
}

function isBeforeEyes(element: HTMLElement): boolean {
  const { bottom, height, left, right, top, width } = element.getBoundingClientRect();
  const from = Math.max(0, top);
  const to = Math.min(window.innerHeight, bottom);
  const start = Math.max(0, left);
  const end = Math.min(window.innerWidth, right);
  if (width <= 0 || height <= 0 || to <= from || end - start < width / 2) return false;
  if (to - from < Math.min(height, window.innerHeight) / 2) return false;
  // Whatever lies over it, such as a sheet, is found in its place.
  return element.contains(document.elementFromPoint((start + end) / 2, (from + to) / 2));
}
