import { type ReactNode, useEffect, useRef, useState } from "react";
import { useAppState, useSelected } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";
import styles from "./seen-watch.module.css";

/** Whoever scrolls past doesn't read. */
const longEnough = 1000;
/** How finely it is followed how much of a post can be seen: also of one that is many times as high as the window. */
const steps = Array.from({ length: 41 }, (_, step) => step / 40);

interface V4SeenWatchProps {
  /** What the post is in. */
  scope: string;
  id: string;
  children: ReactNode;
}

/** Notes a post as seen once half of it, or half a window of it, has been before the user's eyes for a second. */
export function V4SeenWatch({ scope, id, children }: V4SeenWatchProps) {
  const { clock, program, zidure } = useAppState();
  const { front } = program.platform;
  const ground = useRef<HTMLDivElement>(null);
  const uncovered = useInSight();
  const awake = useSelected(front.follow, () => front.visible);
  const [shown, setShown] = useState(false);

  useEffect(() => {
    if (!ground.current || zidure.v4.isSeen(scope, id)) return;
    const observer = new IntersectionObserver(
      (entries) => {
        const last = entries.at(-1);
        if (!last) return;
        const { intersectionRatio, intersectionRect } = last;
        setShown(intersectionRatio >= 0.5 || intersectionRect.height >= window.innerHeight / 2);
      },
      { threshold: steps },
    );
    observer.observe(ground.current);
    return () => observer.disconnect();
  }, [id, scope, zidure]);

  useEffect(() => {
    if (!shown || !uncovered || !awake) return;
    const timer = clock.after(longEnough, () => zidure.v4.markSeen(scope, id));
    return () => timer.stop();
  }, [awake, clock, id, scope, shown, uncovered, zidure]);

  return (
    <div ref={ground} className={styles.watched}>
      {children}
    </div>
  );
}
