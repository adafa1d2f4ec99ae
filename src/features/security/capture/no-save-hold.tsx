import { type HTMLAttributes, useEffect, useRef, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";

/** Takes one hold of `screenSecurity` for as long as it is wanted and the view is there. */
export function useScreenHold(wanted: boolean): void {
  const { screenSecurity } = useAppState();
  useEffect(() => {
    if (!wanted) return;
    screenSecurity.acquire();
    return () => screenSecurity.release();
  }, [screenSecurity, wanted]);
}

/** A box around what may not be saved. It takes a hold while it is active and some of it is scrolled into sight. */
export function NoSaveHold({ active, ...rest }: HTMLAttributes<HTMLDivElement> & { active: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  const [visible, setVisible] = useState(false);
  useEffect(() => {
    if (!active || !box.current) return;
    // The second threshold tells a box that only touches the edge from one that reaches over it.
    const observer = new IntersectionObserver(
      (seen) => setVisible((seen.at(-1)?.intersectionRatio ?? 0) > 0),
      {
        threshold: [0, 0.001],
      },
    );
    observer.observe(box.current);
    return () => observer.disconnect();
  }, [active]);
  useScreenHold(active && visible);
  return <div ref={box} {...rest} />;
}
